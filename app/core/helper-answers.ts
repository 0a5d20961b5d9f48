import { reasonOf } from './errors';
import { isRecord } from './records';

type Operation = (question: Record<string, unknown>) => unknown;

/** To the main process, which may have gone. */
export const tell = (message: object): void => void process.send?.(message, () => {});

/** The helper's own side of `createHelperProcess`. Libraries are loaded by the first operation that needs them. */
export function answerQuestions(title: string, operations: Record<string, Operation>): void {
  process.title = title;
  process.on('message', async (question: unknown) => {
    if (!isRecord(question) || question.id === undefined) return;
    const { id, op } = question;
    try {
      const operation = typeof op === 'string' && Object.hasOwn(operations, op) ? operations[op] : undefined;
      if (!operation) throw new Error(`no such operation: ${op}`);
      tell({ id, ok: true, result: await operation(question) });
    } catch (failure) {
      tell({ id, ok: false, error: reasonOf(failure) });
    }
  });
  // An orderly end would wait for the threads of native libraries.
  process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
  tell({ ready: true, pid: process.pid });
}
