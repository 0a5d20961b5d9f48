import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { Input } from './input';
import type { Session } from './session';
import { until } from './until';

/** A program to dictate into. Reading its text touches neither keyboard, focus nor clipboard. */
export interface Editor {
  readonly window: string;
  text(): Promise<string>;
  focus(): Promise<void>;
}

/** A text editor; its text is read as a screen reader does. */
export async function openEditor(session: Session, input: Input): Promise<Editor> {
  const editor = session.start('editor', 'mousepad', ['--disable-server']);
  const window = await until('the editor’s window', async () => {
    const found = await input.findWindow('class', 'mousepad');
    // Not that of an earlier one.
    return Number(await session.run('xdotool', ['getwindowpid', found])) === editor.child.pid && found;
  });
  const bus = (
    await session.run('dbus-send', [
      ...['--session', '--print-reply=literal', '--dest=org.a11y.Bus'],
      ...['/org/a11y/bus', 'org.a11y.Bus.GetAddress'],
    ])
  ).trim();
  const ask = (program: string, object: string, method: string, ...parameters: string[]) => {
    const message = [`--dest=${program}`, object, `org.a11y.atspi.${method}`, ...parameters];
    return session.run('dbus-send', [`--bus=${bus}`, '--print-reply', ...message]);
  };
  const root = '/org/a11y/atspi/accessible/root';
  const named = (reply: string) => reply.match(/string "([\s\S]*)"\s*$/)?.[1] ?? '';

  const findText = async (program: string, object: string): Promise<string | null> => {
    const role = named(await ask(program, object, 'Accessible.GetRoleName'));
    if (role === 'text') return object;
    if (role === 'menu bar' || role === 'tool bar') return null;
    const reply = await ask(program, object, 'Accessible.GetChildren');
    for (const child of reply.matchAll(/object path "(.*)"/g)) {
      const found = await findText(program, child[1] ?? root);
      if (found) return found;
    }
    return null;
  };
  const place = await until('the text of the editor', async () => {
    const reply = await ask('org.a11y.atspi.Registry', root, 'Accessible.GetChildren');
    for (const [, program = ''] of reply.matchAll(/string "(:[\d.]+)"/g)) {
      const owner = await session.run('dbus-send', [
        ...[`--bus=${bus}`, '--print-reply', '--dest=org.freedesktop.DBus', '/org/freedesktop/DBus'],
        ...['org.freedesktop.DBus.GetConnectionUnixProcessID', `string:${program}`],
      ]);
      if (!owner.endsWith(`uint32 ${editor.child.pid}\n`)) continue;
      const object = await findText(program, root);
      if (object) return { program, object };
    }
    return null;
  });

  return {
    window,
    text: async () => named(await ask(place.program, place.object, 'Text.GetText', 'int32:0', 'int32:-1')),
    focus: () => input.focusWindow(window),
  };
}

let terminals = 0;

/** A terminal whose program keeps what it is given. */
export async function openTerminal(session: Session, input: Input): Promise<Editor> {
  const title = `terminal ${++terminals}`;
  const file = path.join(session.home, `${title}.txt`);
  const program = ['-e', 'sh', '-c', 'stty -icanon min 1; exec cat >"$0"', file];
  session.start('terminal', 'xterm', ['-title', title, ...program]);
  const window = await input.findWindow('name', `^${title}$`);
  await until('the terminal’s program', () => readFileSync(file, 'utf8') === '');
  return { window, text: async () => readFileSync(file, 'utf8'), focus: () => input.focusWindow(window) };
}
