import { execFileSync, spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Duplex } from 'node:stream';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Shell, ShellWindow, WindowEvents, WindowOptions } from '../../app/shell/contract';
import { createShell } from '../../app/shell/index';
import { copied } from '../desktop/clipboard';
import { createDesktop, type Desktop } from '../desktop/desktop';
import { until } from '../desktop/until';

/** A card with a shadow's room round it, and a pill at the foot of its window. Both do what the test tells them. */
const PAGES = {
  'main.html': `<style>body { margin: 0; padding: 20px; height: 100vh; box-sizing: border-box }
    #card { height: 100%; border-radius: 20px; background: #00ff00 }</style><div id="card"></div>`,
  'pill.html': `<style>body { margin: 0; height: 100vh; display: flex; justify-content: center; align-items: end }
    button { width: 200px; height: 40px; border: 0; border-radius: 20px; background: #ff0000 }</style>
    <button onclick="port.send('clicked')"></button>`,
};
/** Root's pages would have no sandbox and no sound. */
const ORDINARY_USER =
  process.getuid?.() === 0
    ? 'exec env -u QTWEBENGINE_DISABLE_SANDBOX setpriv --reuid=65534 --regid=65534 --clear-groups'
    : 'exec';
const BRIDGE = `
  import { connectPort } from './app/bridge/port';
  const port = connectPort();
  Object.defineProperty(globalThis, 'port', { value: port });
  port.on('run', async ({ id, code }) => {
    const run = new Function('return (async () => {' + code + '})()');
    port.send('ran', { id, value: await run().catch(String) });
  });`;

/** The end of the program would be the end of these tests. */
const exited = vi.hoisted(() => vi.fn());
vi.mock('../../app/shell/system-calls', () => ({ systemCalls: () => ({ exit: exited }) }));

let desktop: Desktop;
let program: string;
let shell: Shell;
let main: ShellWindow;
let pill: ShellWindow;
let sent: [channel: string, payload: unknown][];
let ran: Map<number, unknown>;
let shells = 0;
let runs = 0;

const messages = {
  request(channel: string, payload: unknown) {
    if (channel !== 'echo') throw new Error(`no handler for ${channel}`);
    return payload;
  },
  send(channel: string, payload: unknown) {
    if (channel === 'ran') {
      const { id, value } = payload as { id: number; value: unknown };
      ran.set(id, value);
    } else sent.push([channel, payload]);
  },
};

async function run(window: ShellWindow, code: string): Promise<unknown> {
  runs += 1;
  const id = runs;
  window.push('run', { id, code });
  await until(`the page to run: ${code}`, () => ran.has(id));
  return ran.get(id);
}

const next = <Name extends keyof WindowEvents>(window: ShellWindow, name: Name): Promise<WindowEvents[Name]> =>
  new Promise((resolve) => {
    const stop = window.on(name, (event) => {
      stop();
      resolve(event);
    });
  });

const processesWith = (text: string) =>
  shell.app.processIds().filter((id) => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(text);
    } catch {
      return false;
    }
  });
/** The host is told where the pages are. */
const hosts = () => processesWith(`${program}/pages`);

async function startShell(): Promise<Shell> {
  shells += 1;
  process.env.XDG_CONFIG_HOME = desktop.session.makeFolder(`shell-${shells}`);
  const started = createShell({ version: '0', program, logger: { info() {}, warn: console.warn } });
  desktop.session.giveToUser(started.app.folders.userData);
  await started.ready;
  return started;
}

async function end(ending: Shell): Promise<void> {
  exited.mockClear();
  ending.app.quit();
  await vi.waitFor(() => expect(exited).toHaveBeenCalledWith(0), 5000);
}

async function endAll(): Promise<void> {
  await end(shell);
  expect(hosts()).toEqual([]);
}

beforeAll(async () => {
  // Each shell listens for the signals that end the program.
  process.setMaxListeners(50);
  desktop = await createDesktop();
  Object.assign(process.env, desktop.session.environment);
  program = desktop.session.makeFolder('shell-program');
  desktop.session.makeFolder('shell-program/pages');
  copyFileSync('dist/shell-host', path.join(program, 'host'));
  writeFileSync(path.join(program, 'shell-host'), `#!/bin/sh\n${ORDINARY_USER} ${program}/host "$@"\n`, {
    mode: 0o755,
  });
  for (const [name, text] of Object.entries(PAGES)) writeFileSync(path.join(program, 'pages', name), text);
  const bundle = { bundle: true, format: 'iife', target: 'chrome102' } as const;
  await build({ ...bundle, entryPoints: ['app/bridge/isolated.ts'], outdir: path.join(program, 'bridge') });
  await build({
    ...bundle,
    stdin: { contents: BRIDGE, resolveDir: '.' },
    outfile: path.join(program, 'bridge/test.js'),
  });
});
afterAll(() => desktop?.end());

beforeEach(async () => {
  [sent, ran] = [[], new Map()];
  shell = await startShell();
  const looks: Omit<WindowOptions, 'kind' | 'title' | 'page'> = {
    ...{ x: 300, y: 200, width: 700, height: 500 },
    ...{ transparent: true, bridge: 'test', messages },
  };
  main = shell.createWindow({ ...looks, kind: 'main', title: 'Card', page: 'main.html' });
  pill = shell.createWindow({ ...looks, kind: 'overlay', title: 'Pill', page: 'pill.html', y: 400 });
  await Promise.all([next(main, 'ready-to-show'), next(pill, 'ready-to-show')]);
});
afterEach(endAll);

describe('windows', () => {
  it('show the desktop through their corners', async () => {
    const before = desktop.picture().colourAt(302, 202);
    main.show();
    await until('the card', () => desktop.picture().colourAt(650, 450) === '#00ff00');
    expect(desktop.picture().colourAt(302, 202)).toBe(before);
    expect(desktop.picture().colourAt(322, 222)).not.toBe('#00ff00');
  });

  it('take clicks on the pill without the focus, and none beside its shape', async () => {
    const terminal = await desktop.openTerminal();
    await terminal.focus();
    pill.setShape({ x: 250, y: 400, width: 200, height: 100 }, { x: 250, y: 460, width: 200, height: 40 });
    pill.show();
    await until('the pill', () => desktop.picture().colourAt(650, 880) === '#ff0000');
    await desktop.input.click(650, 880);
    await until('the click', () => sent.some(([channel]) => channel === 'clicked'));
    await desktop.input.type('heard');
    await until('the text', async () => (await terminal.text()) === 'heard');

    const window = `window:${await desktop.input.findWindow('name', '^Pill$')}`;
    const underPointer = () => desktop.session.run('xdotool', ['getmouselocation']);
    expect(await underPointer()).toContain(window);
    await desktop.input.movePointer(650, 830);
    expect(await underPointer()).not.toContain(window);
  });

  it('know that another program hides them', async () => {
    main.show();
    await next(main, 'focus');
    const terminal = await desktop.openTerminal();
    await terminal.focus();
    const place = (place: string) => desktop.session.run('wmctrl', ['-r', ':ACTIVE:', '-e', `0,${place}`]);
    await place('250,150,800,600');
    await next(main, 'cover');
    await place('600,150,800,600');
    await next(main, 'uncover');
    await place('250,150,800,600');
    await next(main, 'cover');
    main.show();
    await next(main, 'uncover');
  });

  it('close only when their guard agrees', async () => {
    main.show();
    await next(main, 'show');
    const guard = vi.fn(() => false);
    main.guardClose(guard);
    await desktop.session.run('wmctrl', ['-c', 'Card']);
    await until('the question', () => guard.mock.calls.length === 1);
    expect(main.isVisible()).toBe(true);
    main.guardClose(null);
    const destroyed = next(main, 'destroyed');
    await desktop.session.run('wmctrl', ['-c', 'Card']);
    await destroyed;
  });

  it('know the microphones by name at once, and hear them only in the main one', async () => {
    const name = `return navigator.mediaDevices.enumerateDevices().then((all) =>
      all.find(({ kind, deviceId }) => kind === 'audioinput' && deviceId !== 'default')?.label)`;
    expect(await run(main, name)).toMatch(/^Microphone/);
    const listen = `return navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'heard', ({ name }) => name)`;
    expect(await run(main, listen)).toBe('heard');
    expect(await run(pill, listen)).toBe('NotAllowedError');
  });

  it('reach no network, not even by calling another computer', async () => {
    const neighbour = createSocket('udp4').bind(0, '127.0.0.1');
    await once(neighbour, 'listening');
    const heard = vi.fn();
    neighbour.on('message', heard);
    const call = `const [own, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
      own.createDataChannel('words');
      await own.setLocalDescription();
      await other.setRemoteDescription(own.localDescription);
      await other.setLocalDescription();
      await own.setRemoteDescription(other.localDescription);
      const candidate = 'candidate:1 1 udp 1 127.0.0.1 ${neighbour.address().port} typ host';
      await own.addIceCandidate({ candidate, sdpMLineIndex: 0 });
      await new Promise((resolve) => setTimeout(resolve, 1000));
      return own.iceGatheringState;`;
    expect(await run(main, call)).toBe('complete');
    expect(await run(pill, call)).toBe('complete');
    neighbour.close();
    expect(heard).not.toHaveBeenCalled();
  });

  it('refuse to go elsewhere and stay as they are', async () => {
    const refused = next(main, 'navigation-refused');
    await run(main, `location.href = 'https://example.org/'`);
    expect(await refused).toEqual({ address: 'https://example.org/' });
    expect(await run(main, 'return location.href')).toBe('murvo-app://app/main.html');
  });
});

describe('messages', () => {
  it('bring two million bytes there and back', async () => {
    const code = `const bytes = new Uint8Array(2e6).map((_, at) => at * 7);
      const { back } = await port.invoke('echo', { back: bytes });
      return back.length === bytes.length && back.every((byte, at) => byte === bytes[at]);`;
    expect(await run(main, code)).toBe(true);
    expect(await run(main, `return port.invoke('nothing')`)).toBe('Error: no handler for nothing');
  });

  it('keep their order in a hidden window, whatever their size', async () => {
    await run(
      main,
      `for (let serial = 0; serial < 30; serial += 1) {
        port.send('chunk', { serial, pcm: new Float32Array(serial % 10 === 5 ? 500_000 : 1600).fill(serial) });
        port.send('level', serial);
        await new Promise((resolve) => setTimeout(resolve, 20));
      }`,
    );
    expect(sent.map(([channel]) => channel)).toEqual(new Array(30).fill(['chunk', 'level']).flat());
    const chunks = sent.filter(([channel]) => channel === 'chunk').map(([, payload]) => payload);
    for (const [index, chunk] of chunks.entries()) {
      const { serial, pcm } = chunk as { serial: number; pcm: Uint8Array };
      expect([serial, new Float32Array(pcm.buffer, pcm.byteOffset, 1600).at(-1)]).toEqual([index, index]);
    }
  });
});

describe('a death', () => {
  // The machine may be busy with other tests.
  it('of the host brings windows and shortcuts back within two seconds', { retry: 2 }, async () => {
    main.show();
    pill.show();
    main.setBounds({ x: 350, width: 800 });
    const pressed = vi.fn();
    shell.shortcuts.register('Control+F7', pressed);
    await until('the window', () => desktop.picture().colourAt(1100, 450) === '#00ff00');
    const before = main.bounds();
    const restarted = vi.fn();
    shell.app.onHostRestarted(restarted);

    const killed = Date.now();
    for (const id of hosts()) process.kill(id, 'SIGKILL');
    expect(await next(main, 'page-gone')).toMatchObject({ reason: 'host-died' });
    await next(main, 'show');
    await until('the window again', () => desktop.picture().colourAt(1100, 450) === '#00ff00');
    expect(Date.now() - killed).toBeLessThan(2000);

    expect(restarted).toHaveBeenCalledExactlyOnceWith({ reason: 'SIGKILL', recovered: true });
    expect(main.bounds()).toEqual(before);
    expect(await run(pill, `return port.invoke('echo', 5)`)).toBe(5);
    await desktop.input.press('ctrl', 'F7');
    await until('the shortcut', () => pressed.mock.calls.length === 1);
  });

  it('of one host after the other leaves what was copied here on the clipboard', async () => {
    // As the clipboard history does.
    shell.clipboard.onCopied(() => void shell.clipboard.own().catch(() => null));
    shell.clipboard.writeText('mine');
    for (const host of ['first', 'second']) {
      await until(`the clip in the ${host} host`, async () => (await copied(desktop.session)) === 'mine');
      const isBack = next(main, 'page-loaded');
      for (const id of hosts()) process.kill(id, 'SIGKILL');
      await isBack;
    }
    expect(await copied(desktop.session)).toBe('mine');
  });

  it('of the program takes the host along, even while that one is starting', async () => {
    const settings = { pages: program, data: process.env.XDG_CONFIG_HOME, schemes: [] };
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe'] as const;
    const host = spawn(path.join(program, 'shell-host'), [JSON.stringify(settings)], { stdio: [...stdio] });
    (host.stdio[3] as Duplex).destroy();
    expect(await once(host, 'exit')).toEqual([0, null]);
  });

  it('of a page is told, and a reload mends it', async () => {
    const gone = next(main, 'page-gone');
    for (const id of processesWith('--type=renderer')) process.kill(id, 'SIGKILL');
    expect(await gone).toEqual({ reason: 'killed', code: 9 });
    expect([main.isPageGone(), main.isLoading()]).toEqual([true, false]);
    main.reload();
    await next(main, 'page-loaded');
    expect(await run(main, `return port.invoke('echo', 'well')`)).toBe('well');
  });
});

describe('the desktop', () => {
  it('tells at once whether a shortcut is free', async () => {
    const [pressed, pressedThere] = [vi.fn(), vi.fn()];
    const other = await startShell();
    expect(other.shortcuts.register('Control+F8', pressedThere)).toBe(true);
    expect(shell.shortcuts.register('Control+F8', pressed)).toBe(false);
    expect(shell.shortcuts.register('Control+Shift+Space', pressed)).toBe(true);
    await desktop.input.press('Num_Lock');
    await desktop.input.press('ctrl', 'shift', 'space');
    await desktop.input.press('Num_Lock');
    await until('the shortcut', () => pressed.mock.calls.length === 1);
    await end(other);
    expect(shell.shortcuts.register('Control+F8', pressed)).toBe(true);
    expect(pressedThere).not.toHaveBeenCalled();
  });

  it('gives a picture as it came, and in other forms to who wants those', async () => {
    const picture = readFileSync('app/assets/icon_512.png');
    shell.clipboard.write({ formats: { 'image/png': picture } });
    const own = execFileSync('cksum', { input: picture, encoding: 'utf8' });
    const pasted = 'xclip -o -selection clipboard -t image/png | cksum';
    await until('the picture', async () => (await desktop.session.run('sh', ['-c', pasted])) === own);
    const bitmap = 'xclip -o -selection clipboard -t image/bmp | head -c 2';
    expect(await desktop.session.run('sh', ['-c', bitmap])).toBe('BM');
  });

  it('gets text and a file from the clipboard', async () => {
    const formats = { 'text/uri-list': 'file:///tmp/voice.mp3\r\n' };
    shell.clipboard.write({ text: '/tmp/voice.mp3', formats });
    const read = (format: string) => desktop.session.run('xclip', ['-o', '-selection', 'clipboard', '-target', format]);
    await until('the text', async () => (await read('UTF8_STRING')) === '/tmp/voice.mp3');
    expect(await read('text/uri-list')).toBe('file:///tmp/voice.mp3\r\n');
    expect(await shell.clipboard.readText()).toBe('/tmp/voice.mp3');
  });

  it('shows a menu over the pill and tells what was chosen', async () => {
    pill.show();
    const chosen = vi.fn();
    const closed = shell.menus.popup(pill, [{ label: 'One' }, { label: 'Two', click: chosen }], { x: 300, y: 100 });
    await desktop.input.findWindow('class', 'murvo');
    await desktop.input.press('Down');
    await desktop.input.press('Down');
    await desktop.input.press('Return');
    await closed;
    expect(chosen).toHaveBeenCalledOnce();
  });
});
