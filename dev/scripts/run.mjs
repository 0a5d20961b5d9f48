import { spawn } from 'node:child_process';

/** Starts a Node.js program that shares our terminal, and gives its exit code when it has ended. */
export function runNode(file, { environment = {}, parameters = [] } = {}) {
  const child = spawn(process.execPath, [file, ...parameters], {
    stdio: 'inherit',
    env: { ...process.env, ...environment },
  });
  const ended = new Promise((resolve) => {
    child.once('exit', (code, signal) => resolve(code ?? (signal === 'SIGINT' ? 130 : 1)));
  });
  return { child, ended };
}
