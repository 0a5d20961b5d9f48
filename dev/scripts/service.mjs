// Runs the small service alone.
import { fileURLToPath } from 'node:url';
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';

const address = `http://127.0.0.1:${process.env.MURVO_SERVICE_PORT || 8787}`;

const answers = () =>
  fetch(`${address}/healthz`, { signal: AbortSignal.timeout(1000) }).then(
    (answer) => answer.ok,
    () => false,
  );

/** Starts the service unless one already answers. */
export async function startService() {
  if (await answers()) return { end: async () => {} };
  const service = runNode('dist/dev/service.js');
  let code;
  service.ended.then((ended) => {
    code = ended;
  });
  while (!(await answers())) {
    if (code !== undefined) throw new Error('The small service did not start: see above.');
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
  return {
    async end() {
      service.child.kill('SIGTERM');
      await service.ended;
    },
  };
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  command(async () => {
    await prepare();
    const service = runNode('dist/dev/service.js');
    process.on('SIGINT', () => {});
    process.on('SIGTERM', () => service.child.kill('SIGTERM'));
    return service.ended;
  });
}
