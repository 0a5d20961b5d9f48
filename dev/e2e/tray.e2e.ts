/*
 * Plays a desktop's tray against the real tray item on a session bus of its own. Each test gets a
 * new daemon, a monitor and an item that is not yet started; `trayHost` then takes the watcher's
 * name and collects what the item sends. Hosts decode messages with the same D-Bus code as the
 * item, while `seen` holds what `dbus-monitor` printed, so a second implementation checks the wire
 * format too.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { promisify } from 'node:util';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BUS, type Bus, connect } from '../../app/platform/dbus-lite';
import type { Message, Value } from '../../app/platform/dbus-lite-wire';
import { createTrayItem, type TrayItem } from '../../app/platform/tray-linux';
import type { MenuItem } from '../../app/shell/contract';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = { path: '/StatusNotifierItem', iface: 'org.kde.StatusNotifierItem' };
const MENU = { path: '/MenuBar', iface: 'com.canonical.dbusmenu' };
const PROPERTIES = 'org.freedesktop.DBus.Properties';

/**
 * All of these are set anew before each test. `trayHost` and `menu` read them when called, so they
 * work only within a test.
 */
let daemon: ChildProcess;
let address: string;
let monitor: ChildProcess;
let seen: string;
let item: TrayItem;
let log: string[];
let clicks: string[];
/**
 * Each host's connection is noted here, and the clean-up empties the list, so none is closed
 * twice.
 */
const open: Bus[] = [];

function reading(child: ChildProcess, onText: (text: string) => void): void {
  child.stdout?.setEncoding('utf8').on('data', onText);
}

/** A desktop's tray as our item meets it. */
async function trayHost() {
  const bus = await connect({ address });
  open.push(bus);
  const registered: Value[] = [];
  const signals: Message[] = [];
  bus.onCall = (call) => {
    if (call.member !== 'RegisterStatusNotifierItem') return false;
    registered.push(call.body[0]);
    bus.reply(call);
    return true;
  };
  bus.onSignal = (signal) => {
    // The bus itself sends signals as well, such as those about names. Leaving them out lets the
    // tests count exactly what the item sent.
    if (signal.sender !== BUS.destination) signals.push(signal);
  };
  // This has to come before the name is taken: an item that is waiting may react at once, and its
  // signals would be missed.
  await bus.match("type='signal'");
  await bus.call({ ...BUS, member: 'RequestName', signature: 'su', body: [WATCHER, 0] });
  // The item's name is asked for at each call, because a host may be made before the item has
  // started.
  const ask = (to: { path: string; iface: string }, member: string, signature = '', ...body: Value[]) =>
    bus.call({ ...to, destination: item.name(), member, signature, body });
  return { bus, registered, signals, ask };
}

/**
 * The tray knows items by number, given in the order they first appear: open is 1, idle 2 and quit
 * 3. An item added later gets 4, even when it stands second.
 */
const menu = (more: MenuItem[] = []): MenuItem[] => [
  { id: 'open', label: 'Open', click: () => clicks.push('open') },
  ...more,
  { id: 'idle', label: 'Idle' },
  { id: 'quit', label: 'Quit', click: () => clicks.push('quit') },
];

beforeEach(async () => {
  [log, clicks, seen, address] = [[], [], '', ''];
  // An abstract address, as some desktops have it.
  daemon = spawn('dbus-daemon', [
    '--session',
    '--nofork',
    '--print-address=1',
    `--address=unix:abstract=murvo-${randomUUID()}`,
  ]);
  reading(daemon, (text) => {
    address += text;
  });
  // The address may arrive in pieces; only the line break tells that it is complete.
  await vi.waitFor(() => expect(address).toContain('\n'), { timeout: 10_000 });
  address = address.trim();
  monitor = spawn('dbus-monitor', ['--address', address], { stdio: ['ignore', 'pipe', 'inherit'] });
  reading(monitor, (text) => {
    seen += text;
  });
  // `dbus-monitor` gives up its own name when it begins to listen, so from this line on it misses
  // nothing.
  await vi.waitFor(() => expect(seen).toContain('NameLost'), { timeout: 10_000 });
  item = createTrayItem({ address, log: (line) => log.push(line), onActivate: () => clicks.push('icon') });
});

afterEach(async () => {
  // The item goes first, so that it does not see the bus break off under it.
  item.destroy();
  for (const bus of open.splice(0)) bus.close();
  for (const child of [monitor, daemon]) {
    // Listening starts before the kill, so the exit cannot slip by.
    const gone = new Promise((resolve) => child.once('exit', resolve));
    // A child that has already ended sends no second exit, and waiting for one would hang. One
    // ended by a signal has no exit code, so both fields are looked at.
    if (child.exitCode === null && child.signalCode === null && child.kill()) await gone;
  }
});

describe("the tray item in a desktop's tray", () => {
  it('has its menu, icon and names ready when the tray first asks', async () => {
    const host = await trayHost();
    item.setMenu(menu());
    item.setIcon([{ width: 1, height: 1, bgra: Buffer.from([0x40, 0x20, 0x10, 0x80]) }]);
    expect(await item.start()).toBe(true);

    expect(host.registered).toEqual([`org.kde.StatusNotifierItem-${process.pid}-1`]);
    expect(seen).toContain(`string "org.kde.StatusNotifierItem-${process.pid}-1"`);
    // The first value is the layout's revision, 2 after one menu. The next test sees 3 once an
    // item is added.
    expect((await host.ask(MENU, 'GetLayout', 'iias', 0, -1, []))[0]).toBe(2);
    const [all] = await host.ask({ ...ITEM, iface: PROPERTIES }, 'GetAll', 's', ITEM.iface);
    expect(all).toContainEqual(['Menu', { sig: 'o', value: MENU.path }]);
    // The order turns from blue, green, red, alpha to alpha first, and the colours are divided by
    // the alpha. Red 0x10 at alpha 0x80, about half, becomes 0x20; green 0x20 becomes 0x40 and
    // blue 0x40 becomes 0x80.
    const pixels = Buffer.from([0x80, 0x20, 0x40, 0x80]);
    expect(all).toContainEqual(['IconPixmap', { sig: 'a(iiay)', value: [[1, 1, pixels]] }]);
    // What was set before the start needs no signal, since the tray reads it when it first asks.
    expect(host.signals).toEqual([]);
  });

  it('tells a new label as a property and a new item as a new layout', async () => {
    const host = await trayHost();
    item.setMenu(menu());
    await item.start();
    // D-Bus strings cannot hold a zero character, so it has to be gone from the label that is
    // sent.
    item.setMenu(menu([{ id: 'clip', label: 'One\0', visible: false }]));
    item.setMenu(menu([{ id: 'clip', label: 'Two\0' }]));
    // The same menu again must send nothing, which leaves three signals in all.
    item.setMenu(menu([{ id: 'clip', label: 'Two\0' }]));
    item.setToolTip('Listening');

    await vi.waitFor(() => expect(host.signals).toHaveLength(3));
    // In the second signal, the first list holds changed values and the second holds properties
    // back at their default: `visible` is no longer false, so only its name is sent.
    expect(host.signals.map(({ member, body }) => [member, ...body])).toEqual([
      ['LayoutUpdated', 3, 0],
      ['ItemsPropertiesUpdated', [[4, [['label', { sig: 's', value: 'Two' }]]]], [[4, ['visible']]]],
      ['NewToolTip'],
    ]);
    // The monitor prints in order, so once the last signal is there, the earlier ones can be
    // searched for.
    await vi.waitFor(() => expect(seen).toContain('member=NewToolTip'));
    expect(seen).toMatch(/member=ItemsPropertiesUpdated.*int32 4.*string "Two".*string "visible"/s);
    expect(item.alive()).toBe(true);
  });

  it('answers a click first and acts after', async () => {
    const host = await trayHost();
    // This item gets number 4, and its click throws. The error has to end in the log without
    // stopping the clicks after it.
    item.setMenu([...menu(), { id: 'bad', click: () => expect.fail('by design') }]);
    await item.start();
    const nothing = { sig: 's', value: '' };
    const click = (id: number, kind = 'clicked') => host.ask(MENU, 'Event', 'isvu', id, kind, nothing, 0);
    await click(1);
    await click(1, 'hovered');
    await click(4);
    await host.ask(ITEM, 'Activate', 'ii', 3, 4);
    // 3 is quit and 77 is no item. The answer lists only the unknown numbers, and quit is still
    // clicked.
    const group = [3, 77].map((id) => [id, 'clicked', nothing, 0]);
    expect(await host.ask(MENU, 'EventGroup', 'a(isvu)', group)).toEqual([[77]]);
    // "open" is there once, so the event "hovered" did not count as a click.
    await vi.waitFor(() => expect(clicks).toEqual(['open', 'icon', 'quit']));
    expect(log).toEqual(['tray: a menu item failed: by design']);
  });

  it('refuses what is not there', async () => {
    const host = await trayHost();
    item.setMenu(menu());
    await item.start();
    // `constructor` and `toString` exist on every plain object, so a careless lookup would find
    // them. The last call asks at a path where the item has nothing.
    const refusals = await Promise.allSettled([
      host.ask(MENU, 'GetLayout', 'iias', 9, -1, []),
      host.ask(MENU, 'GetProperty', 'is', 1, 'constructor'),
      host.ask({ ...MENU, iface: PROPERTIES }, 'GetAll', 's', ITEM.iface),
      host.ask(MENU, 'toString'),
      host.ask({ path: '/x', iface: 'org.freedesktop.DBus.Introspectable' }, 'Introspect'),
    ]);
    expect(refusals.map((entry) => entry.status === 'rejected' && String(entry.reason.message))).toEqual([
      'org.freedesktop.DBus.Error.InvalidArgs: no item 9',
      'org.freedesktop.DBus.Error.InvalidArgs: no such property',
      'org.freedesktop.DBus.Error.InvalidArgs: no such interface here',
      'org.freedesktop.DBus.Error.UnknownMethod: no com.canonical.dbusmenu.toString here',
      'org.freedesktop.DBus.Error.UnknownMethod: no org.freedesktop.DBus.Introspectable.Introspect here',
    ]);
  });

  it("describes itself so that the desktop's own tools can read it", async () => {
    await trayHost();
    item.setMenu(menu());
    await item.start();
    const look = (path: string) =>
      promisify(execFile)('gdbus', ['introspect', '--address', address, '--dest', item.name(), '--object-path', path]);
    // `gdbus` also reads the properties, so this covers their values besides the description.
    expect((await look(ITEM.path)).stdout).toMatch(/interface org.kde.StatusNotifierItem {.*Title = 'Murvo'/s);
    expect((await look(MENU.path)).stdout).toMatch(/GetLayout\(in {2}i parentId,.*Version = 3/s);
    // The root has to name its children, or a tool that walks down from it would not find the
    // menu.
    expect((await look('/')).stdout).toContain('node MenuBar');
  });

  it('goes up when a tray comes late, and again when the tray restarts', async () => {
    // False means only that there is no tray yet; the item goes on waiting for one.
    expect(await item.start()).toBe(false);
    expect(log).toEqual([expect.stringMatching(/^tray: the desktop's tray could not be reached \(.*ServiceUnknown/)]);
    for (const times of [1, 2]) {
      const host = await trayHost();
      await vi.waitFor(() => expect(host.registered).toHaveLength(1));
      await vi.waitFor(() => expect(log).toHaveLength(1 + times));
      expect(item.alive()).toBe(true);
      // Closing the connection gives up the watcher's name, as a tray that ends would. The next
      // turn brings a new host, which has to be registered with once more.
      host.bus.close();
    }
    daemon.kill();
    // Losing the bus is final, unlike losing the tray: nothing is left on which a new one could
    // appear.
    await vi.waitFor(() => expect(item.alive()).toBe(false));
    expect(log.at(-1)).toBe('tray: the session bus went away; the icon is gone until Murvo starts again');
  });
});

it('gives up without a session bus', async () => {
  // The hooks above run for this test too. Their own item is never started, so the single line in
  // the log comes from this one.
  const alone = createTrayItem({ address: 'unix:path=/nowhere', log: (line) => log.push(line) });
  expect(await alone.start()).toBe(false);
  expect(log).toEqual(["tray: the desktop's tray could not be reached (the session bus closed the connection)"]);
});
