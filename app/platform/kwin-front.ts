import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { connect } from './dbus-lite';
import type { Value } from './dbus-lite-wire';

const ANSWER_MS = 300;
const KWIN = { destination: 'org.kde.KWin', path: '/Scripting', iface: 'org.kde.kwin.Scripting' } as const;

/** Runs inside KWin, older and newer. It has no other way to answer than a call. */
const scriptFor = (asker: string) => `
const front = workspace.activeWindow || workspace.activeClient;
callDBus('${asker}', '/', 'murvo.Front', 'told', front ? String(front.resourceClass) : '');
`;

/** KWin tells nobody but its own scripts which program is in front, so it is given one for each question. */
export async function kwinProgramInFront(): Promise<string> {
  const bus = await connect({ timeoutMs: ANSWER_MS });
  const script = path.join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `murvo-${randomUUID()}.js`);
  const ask = (member: string, signature: string, body: readonly Value[]) =>
    bus.call({ ...KWIN, member, signature, body }, ANSWER_MS);
  try {
    const told = new Promise<string>((resolve, reject) => {
      setTimeout(() => reject(new Error('KWin did not answer')), ANSWER_MS);
      bus.onCall = (call) => {
        resolve(String(call.body[0] ?? ''));
        bus.reply(call);
        return true;
      };
    });
    told.catch(() => {});
    await writeFile(script, scriptFor(bus.name), { mode: 0o600, flag: 'wx' });
    const [id] = await ask('loadScript', 'ss', [script, script]);
    const run = (at: string) => bus.call({ ...KWIN, path: at, iface: 'org.kde.kwin.Script', member: 'run' }, ANSWER_MS);
    // The second place is that of Plasma 6.
    await Promise.any([run(`/${id}`), run(`/Scripting/Script${id}`)]);
    return await told;
  } finally {
    await ask('unloadScript', 's', [script]).catch(() => {});
    bus.close();
    await rm(script, { force: true });
  }
}
