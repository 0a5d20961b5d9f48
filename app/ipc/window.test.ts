/*
 * Tests the window's size and title bar, and also opening addresses, page failures, restarting and
 * the macOS settings. The window is a set of values in `rig.world`: tests change them as a person
 * or the desktop would and compare them after a request. One rig serves nearly all tests, so what
 * the handlers remember must be undone between them.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type Rig, startHandlers } from './testing';

let rig: Rig;
beforeAll(async () => {
  rig = await startHandlers();
});
afterAll(() => rig.end());
beforeEach(async () => {
  // Undone through the handlers, since their memory of former sizes cannot be reached from here.
  // It must come before the reset, because both requests may still change the bounds. A test that
  // maximises the window has to take that back itself, or these two would do nothing.
  await rig.ask('window-ungrow');
  await rig.ask('window-wide', { on: false });
  Object.assign(rig.world, {
    bounds: { x: 100, y: 100, width: 800, height: 700 },
    workArea: { x: 0, y: 0, width: 1600, height: 1000 },
    maximised: false,
    log: [],
    done: [],
  });
});

const grow = (extra: unknown) => rig.ask('window-grow', { extra });
const widen = (on: unknown) => rig.ask('window-wide', { on });

describe('the window’s height', () => {
  // The rows try the limits: at most 900, never more than the room below, at least 8, and whole
  // points only. Negative room, zero and a word that is no number leave the height alone.
  it.each<[extra: unknown, room: number, grown: number]>([
    [2000, 2000, 900],
    [500, 200, 200],
    [500, 8, 8],
    [50.4, 200, 50],
    [500, 7, 0],
    [500, -50, 0],
    [0, 200, 0],
    ['much', 200, 0],
  ])('asked for %s with room for %i, it grows by %i', async (extra, room, grown) => {
    // The window's lower edge is at 100 + 700 = 800, so this leaves exactly `room` beneath it.
    rig.world.workArea.height = 800 + room;
    expect(await grow(extra)).toBe(grown > 0);
    expect(rig.world.bounds).toEqual({ x: 100, y: 100, width: 800, height: 700 + grown });
  });

  it('comes back to what it was before the first growth, unless made lower by hand', async () => {
    // Two growths lead to 800, yet one request brings back 700: only the height before the first
    // is remembered.
    await grow(50);
    await grow(50);
    await rig.ask('window-ungrow');
    expect(rig.world.bounds.height).toBe(700);
    await grow(50);
    // Lower than the remembered 700, it is left at 650, and the memory is dropped all the same.
    // That is why 900 stays untouched afterwards.
    rig.world.bounds.height = 650;
    await rig.ask('window-ungrow');
    rig.world.bounds.height = 900;
    await rig.ask('window-ungrow');
    expect(rig.world.bounds.height).toBe(900);
  });
});

describe('the window’s width', () => {
  it('grows into the screen and comes back, keeping the height', async () => {
    rig.world.bounds.x = 700;
    expect(await widen(true)).toBe(true);
    // On a screen 1600 wide, a window of 1180 must start at 420 at the latest, so it moves left
    // from 700.
    expect(rig.world.bounds).toMatchObject({ x: 420, width: 1180 });
    expect(await widen(true)).toBe(true);
    rig.world.bounds.height = 640;
    expect(await widen(false)).toBe(true);
    expect(rig.world.bounds).toEqual({ x: 700, y: 100, width: 800, height: 640 });
    expect(await widen(false)).toBe(false);
  });

  it.each([
    [1024, 950, 950],
    [1024, 900, 984],
  ])('on a screen of %i, a window of %i becomes %i wide', async (screen, before, after) => {
    // A screen of 1024 allows 984. From 950 the gain would be 34, which is too little to bother;
    // from 900 it is 84.
    rig.world.workArea.width = screen;
    rig.world.bounds.width = before;
    expect(await widen(true)).toBe(before !== after);
    expect(rig.world.bounds.width).toBe(after);
  });
});

it('leaves a maximised window alone, and gives its height back later', async () => {
  await grow(50);
  rig.world.maximised = true;
  await rig.ask('window-ungrow');
  // The height is not given back while maximised, but it is still remembered for the request at
  // the end.
  expect(rig.world.bounds.height).toBe(750);
  expect([await grow(100), await widen(true)]).toEqual([false, false]);
  await rig.ask('window-toggle-maximise');
  expect(rig.world.done).toEqual(['restore']);
  rig.world.maximised = false;
  await rig.ask('window-ungrow');
  expect(rig.world.bounds.height).toBe(700);
});

it.each([
  ['the privacy page', '/privacy', true],
  ['a longer host name', '.evil.example/privacy', false],
  ['another port', '1/', false],
])('opens addresses of the service alone: %s', async (_, rest, opens) => {
  // Joined without a separator: "1/" makes the port number longer. Both wrong addresses begin just
  // like the right one, so comparing beginnings would let them through.
  const address = rig.service.url + rest;
  expect(await rig.ask('open-external', address)).toEqual({ ok: opens });
  expect(rig.world.done).toEqual(opens ? [`open ${address}`] : []);
});

it.each(['file:///etc/passwd', 'javascript:alert(1)', 'x-apple.systempreferences:com.apple', '', null, {}])(
  'never opens %j',
  async (address) => {
    // With a file address as the service's own, the first row would belong to the service; it must
    // be refused for its scheme. The setting is put back because the rig is shared.
    rig.world.settings.apiBaseUrl = 'file:///';
    expect(await rig.ask('open-external', address)).toEqual({ ok: false });
    rig.world.settings.apiBaseUrl = rig.service.url;
  },
);

it('writes a page’s failure into the log', () => {
  // Ten lines go in and only the first six reach the log.
  const stack = Array.from({ length: 10 }, (_, line) => `at ${line}`).join('\n');
  rig.handlers.oneWays['renderer-error']({ message: 'no such thing', where: 'home', stack });
  rig.handlers.oneWays['renderer-error']({});
  expect(rig.world.log).toEqual([
    'ERROR renderer: no such thing @ home\nat 0\nat 1\nat 2\nat 3\nat 4\nat 5',
    'ERROR renderer: unknown',
  ]);
});

it('starts the program again without the ordinary quit', async () => {
  await rig.ask('restart-app');
  expect(rig.world.done).toEqual(['relaunch', 'exit 0']);
});

it.each([
  ['Minimize', '', 'Minimize', ['minimise']],
  ['Do Nothing', '', 'Do Nothing', []],
  ['', '1', 'Minimize', ['minimise']],
  ['', '0', 'Maximize', ['maximise']],
  ['Fill', '1', 'Fill', ['maximise']],
])('on macOS a double click on the title bar follows the system: %j, %j', async (chosen, older, action, done) => {
  // The newer setting wins when it is filled: "Fill" maximises although the older one says to
  // minimise. The older one counts only when the newer is empty.
  const userDefault = (key: string) => (key === 'AppleActionOnDoubleClick' ? chosen : older);
  const mac = await startHandlers({ mac: { userDefault } });
  expect(await mac.ask('window-titlebar-dblclick')).toEqual({ ok: true, action });
  expect(mac.world.done).toEqual(done);
  expect(await rig.ask('window-titlebar-dblclick')).toEqual({ ok: false });
  await mac.end();
});

it('knows macOS’s switches only there', async () => {
  const mac = await startHandlers({ mac: { microphoneAccess: () => 'denied' } });
  // Asks the rig without macOS first, then the one with it, so the pairs below read in that order.
  const both = async (channel: string, payload?: unknown) => [
    await rig.ask(channel, payload),
    await mac.ask(channel, payload),
  ];
  expect(await both('get-mic-access')).toEqual([
    { ok: true, status: '' },
    { ok: true, status: 'denied' },
  ]);
  expect(await both('open-privacy-pane', 'microphone')).toEqual([{ ok: false }, { ok: true }]);
  expect(await both('open-privacy-pane', 'camera')).toEqual([{ ok: false }, { ok: false }]);
  expect(mac.world.done).toEqual(['open x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone']);
  await mac.end();
});
