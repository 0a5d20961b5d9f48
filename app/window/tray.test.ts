import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Message } from '../platform/dbus-lite-wire';
import type { TrayItemOptions } from '../platform/tray-linux';
import { createAnswers } from '../platform/tray-linux-answers';
import { menuModel } from '../platform/tray-linux-menu';
import { DEFAULT_SETTINGS, type Settings } from '../shared/settings';
import type { MenuItem, Picture, Trays } from '../shell/contract';
import en from '../texts/en.json';
import { createTray, type TrayPorts } from './tray';

/** Every item by its id, submenus included. */
function itemsOf(template: readonly MenuItem[]): Map<string, MenuItem> {
  return new Map(
    template.flatMap((item) => [[item.id ?? '', item] as const, ...(item.submenu ? itemsOf(item.submenu) : [])]),
  );
}

function setUp(change: Partial<TrayPorts> = {}) {
  const settings: Settings = { ...DEFAULT_SETTINGS };
  const person: { token: string | null; email: string | null } = { token: 't', email: 'a@b.c' };
  const clips: { text: string }[] = [];
  const log: string[] = [];
  const model = menuModel();
  const item = {
    start: vi.fn(async () => true),
    setMenu: vi.fn((template: readonly MenuItem[]) => void model.set(template)),
    setIcon: vi.fn(),
    setToolTip: vi.fn(),
    destroy: vi.fn(),
    alive: vi.fn(() => true),
    name: () => '',
    items: () => model.count(),
  };
  const picture = { bitmap: (scale = 1) => new Uint8Array(scale * scale * 4) } as Picture;
  const ports: TrayPorts = {
    logger: { info: (line) => log.push(String(line)), warn: (line) => log.push(`! ${line}`) },
    background: (_, work) => void work(),
    t: (key) => String(en[key]),
    settings: () => settings,
    saveOne: (key, value) => Object.assign(settings, { [key]: value }),
    session: { token: () => person.token, email: () => person.email },
    recording: () => false,
    clips: () => clips,
    copy: vi.fn(),
    persistClipboard: vi.fn(() => expect(settings.privateByDefault).toBe(true)),
    toggleRecording: vi.fn(),
    showMainWindow: vi.fn(),
    openTab: vi.fn(),
    applyPillVisibility: vi.fn(),
    signOut: vi.fn(),
    quit: vi.fn(),
    icon: () => picture,
    colours: { onChange: () => () => {} },
    createItem: () => item,
    trayComes: false,
    getRoles: vi.fn(async () => ({ ok: true, body: { roles: [{ id: 'r1', name: 'Doctor' }] } }) as const),
    getModels: vi.fn(async () => ({ ok: true, body: { families: [{ family: 'm1', title: 'Quick' }] } }) as const),
    setModel: vi.fn(async () => ({ ok: true })),
    startedAtLogin: () => true,
    ...change,
  };
  const tray = createTray(ports);
  const menu = () => itemsOf(tray.template());
  return { tray, ports, settings, person, clips, log, item, model, menu };
}

/** A desktop shell's own tray, as macOS and Windows have it. */
function shellTrays() {
  const tray = { setImage: vi.fn(), setToolTip: vi.fn(), setMenu: vi.fn(), on: vi.fn(), destroy: vi.fn() };
  const trays: Trays = { create: vi.fn(() => ({ ...tray, isDestroyed: () => false })) };
  return { tray, trays };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('the menu', () => {
  it('offers the choices of the next dictation and stores what is picked', async () => {
    const { tray, ports, settings, menu } = setUp();
    await tray.refreshLists();
    expect(menu().get('role:r1')).toMatchObject({ label: 'Doctor', type: 'radio', checked: false });
    menu().get('role:r1')?.click?.();
    menu().get('tone:warm')?.click?.();
    menu().get('private')?.click?.();
    menu().get('pill')?.click?.();
    expect(settings).toMatchObject({
      ...{ defaultRole: 'r1', defaultTone: 'warm', privateByDefault: true, showOverlay: false },
    });
    expect(ports.applyPillVisibility).toHaveBeenCalled();
    expect(ports.persistClipboard).toHaveBeenCalled();
    const checked = [...menu()].filter(([, item]) => item.checked).map(([id]) => id);
    expect(checked).toEqual(['tone:warm', 'audience:none', 'role:r1', 'private']);

    menu().get('model:m1')?.click?.();
    expect(ports.setModel).toHaveBeenCalledWith('m1');
    await vi.waitFor(() => expect(ports.getModels).toHaveBeenCalledTimes(2));
  });

  it('reads as things stand when it is opened, whatever has changed them', () => {
    let options: TrayItemOptions = {};
    const made = setUp();
    const createItem: TrayPorts['createItem'] = (given) => {
      options = given;
      return made.item;
    };
    let recording = false;
    setUp({ createItem, recording: () => recording }).tray.create();
    recording = true;
    const answer = createAnswers({
      menu: made.model,
      opening: () => options.onOpen?.(),
      ...{ facts: vi.fn(), activate: vi.fn(), later: vi.fn() },
    });
    const call = { iface: 'com.canonical.dbusmenu', path: '/MenuBar', member: 'AboutToShow', body: [0] };
    answer(call as unknown as Message, { reply: vi.fn(), fail: vi.fn() });
    expect(JSON.stringify(made.model.layout(0, -1, ['label']))).toContain(en.trayStop);
  });

  it('shows the latest clips at fixed places and copies them whole', () => {
    const { ports, clips, menu, model, tray } = setUp();
    expect(menu().get('clips')?.visible).toBe(false);
    tray.create();
    const before = [model.count(), model.revision()];
    const long = `${'a '.repeat(40)}\n end`;
    clips.push({ text: '  \n\0 ' }, { text: long }, { text: 'short\0' });
    tray.refresh();
    expect([model.count(), model.revision()]).toEqual(before);
    expect(menu().get('clip:0')?.label).toBe('a '.repeat(20));
    expect(menu().get('clip:1')).toMatchObject({ label: 'short', visible: true });
    expect(menu().get('clip:2')?.visible).toBe(false);
    menu().get('clip:0')?.click?.();
    expect(ports.copy).toHaveBeenCalledWith(long);
  });

  it.each([
    ['Control+Shift+Space', 'Control+Shift+Space'],
    ['Mouse5', undefined],
    ['Control+Ж', undefined],
    ['', undefined],
  ])('shows the shortcut %s as %s', (globalShortcut, accelerator) => {
    const { settings, menu } = setUp({ recording: () => true });
    settings.globalShortcut = globalShortcut;
    expect(menu().get('dictate')).toMatchObject({ label: 'Finish and send' });
    expect(menu().get('dictate')?.accelerator).toBe(accelerator);
  });

  it('offers signing out only to somebody signed in', () => {
    const { person, menu } = setUp();
    expect(menu().has('signout')).toBe(true);
    person.token = null;
    expect(menu().has('signout')).toBe(false);
  });

  it('is handed over only when it reads or acts differently, and never lacks the way in and out', () => {
    const { tray, clips, item, log } = setUp();
    tray.create();
    tray.refresh();
    expect(item.setMenu).toHaveBeenCalledTimes(1);
    clips.push({ text: `${'x'.repeat(50)}1` });
    tray.refresh();
    clips[0] = { text: `${'x'.repeat(50)}2` };
    tray.refresh();
    expect(item.setMenu).toHaveBeenCalledTimes(3);
    clips.unshift(JSON.parse('{"text":5}'));
    tray.refresh();
    expect(item.setMenu.mock.lastCall?.[0].map(({ label }) => label)).toEqual(['Open Murvo', undefined, 'Quit Murvo']);
    expect(log).toEqual([expect.stringContaining('! tray menu rebuild failed: ')]);
    clips.shift();
    tray.refresh();
    expect(item.setMenu).toHaveBeenCalledTimes(5);
  });
});

describe('the icon', () => {
  it('goes up once: soon after the first state, or after 8 s without one', async () => {
    for (const [told, waited] of [
      [true, 1200],
      [false, 8000],
    ] as const) {
      const { tray, item } = setUp();
      tray.create();
      if (told) tray.stateSet('auth');
      await vi.advanceTimersByTimeAsync(waited - 1);
      expect(item.start).not.toHaveBeenCalled();
      await vi.advanceTimersByTimeAsync(10_000);
      tray.stateSet('main');
      await vi.advanceTimersByTimeAsync(10_000);
      expect(item.start).toHaveBeenCalledTimes(1);
    }
  });

  it('gives way to the tray of the desktop shell when it fails', async () => {
    const shell = shellTrays();
    const { tray, ports, item } = setUp({ trays: shell.trays });
    item.start.mockResolvedValue(false);
    tray.create();
    await vi.advanceTimersByTimeAsync(8000);
    expect(item.destroy).toHaveBeenCalled();
    expect(shell.tray.setMenu).toHaveBeenCalledTimes(1);
    expect(tray.isOwn()).toBe(false);
    expect(ports.showMainWindow).not.toHaveBeenCalled();
  });

  it.each([
    ['the own icon finds no tray', {}],
    ['there is no tray at all', { createItem: undefined }],
  ])('leaves a window to reach after a login start when %s', async (_, change) => {
    const { tray, ports, item, log } = setUp(change);
    item.start.mockResolvedValue(false);
    item.alive.mockReturnValue(false);
    tray.create();
    await vi.advanceTimersByTimeAsync(8001);
    expect(ports.showMainWindow).toHaveBeenCalledTimes(1);
    expect(log).toContain('! started at login without a tray; showing the window instead');
    // The desktop's panel may still come.
    expect(item.destroy).not.toHaveBeenCalled();
  });

  it.each([
    ['comes', 0],
    ['does not come after all', 1],
  ])('waits for the panel of a desktop that has one, which %s', async (_, windows) => {
    const { tray, ports, item } = setUp({ trayComes: true });
    item.start.mockResolvedValue(false);
    item.alive.mockReturnValue(false);
    tray.create();
    await vi.advanceTimersByTimeAsync(20_000);
    expect(ports.showMainWindow).not.toHaveBeenCalled();
    item.alive.mockReturnValue(windows === 0);
    await vi.advanceTimersByTimeAsync(5000);
    expect(ports.showMainWindow).toHaveBeenCalledTimes(windows);
  });
});

describe("the account's lists", () => {
  it('are read after the start, and again for a new account or after a failure', async () => {
    const { tray, ports, person } = setUp();
    tray.create();
    expect(ports.getRoles).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(0);
    tray.stateSet('main');
    tray.stateSet('main');
    expect(ports.getRoles).toHaveBeenCalledTimes(1);

    tray.signedOut();
    Object.assign(person, { token: null, email: null });
    tray.stateSet('auth');
    expect(tray.lists().roles).toEqual([]);
    Object.assign(person, { token: 'u', email: 'd@e.f' });
    vi.mocked(ports.getModels).mockResolvedValueOnce({ ok: false });
    tray.stateSet('main');
    await vi.advanceTimersByTimeAsync(0);
    expect(tray.lists()).toEqual({ roles: [{ id: 'r1', label: 'Doctor' }], models: [] });

    tray.stateSet('unreachable');
    tray.stateSet('main');
    await vi.advanceTimersByTimeAsync(0);
    expect(tray.lists().models).toEqual([{ id: 'm1', label: 'Quick' }]);
    expect(ports.getRoles).toHaveBeenCalledTimes(3);
  });

  it('drops an answer for somebody who has left', async () => {
    const { tray, person } = setUp();
    const reading = tray.refreshLists();
    person.email = 'd@e.f';
    await reading;
    expect(tray.lists().roles).toEqual([]);
  });
});
