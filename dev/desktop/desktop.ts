import { chmodSync, cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type Build, findBuild } from './build';
import { busHasName, startBus } from './bus';
import { type Editor, openEditor, openTerminal } from './editor';
import { createInput, type Input } from './input';
import { createMurvo, type Murvo, type MurvoOptions } from './murvo';
import { type Area, type Picture, readScreen } from './screen';
import { createSession, lastLines, orFailure, type Session } from './session';
import { type Sound, startSound } from './sound';
import { until } from './until';

export interface DesktopOptions {
  width?: number;
  height?: number;
  /** False: a desktop without a keyring. */
  keyring?: boolean;
  /** False: transparent windows are shown on black. */
  compositor?: boolean;
}

/** A whole desktop that nobody sees: display, window manager, session bus, keyring, sound. */
export interface Desktop {
  readonly input: Input;
  readonly sound: Sound;
  readonly session: Session;
  openEditor(): Promise<Editor>;
  openTerminal(): Promise<Editor>;
  build(): Promise<Build>;
  /** The program, not started yet, with a fresh data folder. */
  createMurvo(options?: MurvoOptions): Murvo;
  picture(area?: Area): Picture;
  savePicture(file: string, area?: Area): void;
  /** Leaves a picture of the screen and every log in this folder. */
  keepTraces(folder: string): void;
  /** Ends everything that was started here. */
  end(): Promise<void>;
}

/** X servers of ordinary users don't make this folder, and a machine that never had a display lacks it. */
function makeSocketFolder(): void {
  const folder = '/tmp/.X11-unix';
  if (existsSync(folder)) return;
  mkdirSync(folder, { recursive: true });
  chmodSync(folder, 0o1777);
}

async function startDisplay(session: Session, width: number, height: number): Promise<void> {
  makeSocketFolder();
  let number = '';
  const size = ['-screen', '0', `${width}x${height}x24`];
  // Without "-noreset" a first client that leaves again takes those with it that are just coming.
  const options = ['-displayfd', '3', '-noreset', '-nolisten', 'tcp', '-fbdir', '.'];
  const server = session.start('display', 'Xvfb', [...size, ...options], {
    onTold: (text) => {
      number += text;
    },
  });
  await orFailure(
    server,
    until('the display', () => number.endsWith('\n')),
  );
  session.environment.DISPLAY = `:${number.trim()}`;
}

async function startKeyring(session: Session): Promise<void> {
  // An empty password would open a dialog.
  const options = { input: 'murvo' };
  const parameters = ['--foreground', '--unlock', '--components=secrets'];
  const keyring = session.start('keyring', 'gnome-keyring-daemon', parameters, options);
  await orFailure(
    keyring,
    until('the keyring', () => busHasName(session, 'org.freedesktop.secrets')),
  );
}

async function startWindowManager(session: Session): Promise<void> {
  const manager = session.start('window-manager', 'openbox', []);
  const named = async () => (await session.run('xprop', ['-root', '_NET_SUPPORTING_WM_CHECK'])).includes('0x');
  await orFailure(manager, until('the window manager', named));
}

async function startCompositor(session: Session): Promise<void> {
  // As a daemon it comes back to us when it is ready.
  const parameters = ['--backend', 'xrender', '--config', '/dev/null', '--daemon'];
  const compositor = session.start('compositor', 'picom', parameters);
  const code = await compositor.ended;
  if (code !== 0) throw new Error(`picom did not start (${code}):\n${lastLines(compositor.log)}`);
}

export async function createDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const { width = 1600, height = 1000, keyring = true, compositor = true } = options;
  const session = createSession();
  try {
    await startDisplay(session, width, height);
    const bus = startBus(session);
    const [, sound] = await Promise.all([
      bus.then(() => (keyring ? startKeyring(session) : undefined)),
      bus.then(() => startSound(session)),
      startWindowManager(session).then(() => (compositor ? startCompositor(session) : undefined)),
    ]);
    return joined(session, sound);
  } catch (failure) {
    await session.end();
    throw failure;
  }
}

function joined(session: Session, sound: Sound): Desktop {
  const input = createInput(session);
  const programs: Murvo[] = [];
  let found: Promise<Build> | undefined;
  const build = () => {
    found ??= findBuild(session);
    return found;
  };
  const picture = (area?: Area) => readScreen(path.join(session.home, 'Xvfb_screen0'), area);
  const savePicture = (file: string, area?: Area) => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, picture(area).png());
  };
  return {
    input,
    sound,
    session,
    build,
    openEditor: () => openEditor(session, input),
    openTerminal: () => openTerminal(session, input),
    createMurvo(options) {
      const murvo = createMurvo(session, input, build, options);
      programs.push(murvo);
      return murvo;
    },
    picture,
    savePicture,
    keepTraces(folder) {
      rmSync(folder, { recursive: true, force: true });
      savePicture(path.join(folder, 'screen.png'));
      const logs = path.join(session.folder, 'logs');
      for (const name of readdirSync(logs)) cpSync(path.join(logs, name), path.join(folder, name));
      for (const [index, murvo] of programs.entries()) {
        writeFileSync(path.join(folder, `program-${index + 1}.log`), murvo.log());
      }
    },
    end: session.end,
  };
}
