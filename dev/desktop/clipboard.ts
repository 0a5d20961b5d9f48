import type { ChildProcess } from 'node:child_process';
import type { Session } from './session';
import { until } from './until';

let copies = 0;

export const copied = (session: Session) => session.run('xclip', ['-selection', 'clipboard', '-o']);

/** Another program copies a text, and serves it as long as it lives. */
export async function copy(session: Session, text: string): Promise<ChildProcess> {
  const { child } = session.start(`copy-${++copies}`, 'xclip', ['-selection', 'clipboard', '-quiet'], { input: text });
  const start = text.slice(0, 20);
  await until('the copy', async () => (await copied(session)).startsWith(start));
  return child;
}
