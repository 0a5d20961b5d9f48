import type { ChildProcess } from 'node:child_process';
import type { Session } from './session';
import { until } from './until';

let copies = 0;

/** "primary" is what is selected. */
type Selection = 'clipboard' | 'primary';

export const copied = (session: Session, selection: Selection = 'clipboard') =>
  session.run('xclip', ['-selection', selection, '-o']);

/** Another program copies a text, and serves it as long as it lives. */
export async function copy(session: Session, text: string, selection?: Selection): Promise<ChildProcess> {
  const parameters = ['-selection', selection ?? 'clipboard', '-quiet'];
  const { child } = session.start(`copy-${++copies}`, 'xclip', parameters, { input: text });
  const start = text.slice(0, 20);
  await until('the copy', async () => (await copied(session, selection)).startsWith(start));
  return child;
}
