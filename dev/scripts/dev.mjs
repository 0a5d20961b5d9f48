// Runs Murvo and the small service; builds and starts the program again after every change.
import { watch } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';
import { startService } from './service.mjs';

command(async () => {
  await prepare();
  const service = await startService();
  let murvo = runNode('dist/main.js');
  let [changed, ending] = [false, false];
  let wake = () => {};
  const watchers = ['app', 'shell-host'].map((folder) =>
    watch(folder, { recursive: true }, () => {
      changed = true;
      wake();
    }),
  );
  for (const signal of ['SIGINT', 'SIGTERM']) {
    process.on(signal, () => {
      ending = true;
      wake();
    });
  }

  async function rebuild() {
    // An editor saves in several steps.
    await pause(100);
    changed = false;
    try {
      await prepare();
    } catch (failure) {
      console.error(failure.message);
      return;
    }
    murvo.child.kill('SIGTERM');
    await murvo.ended;
    murvo = runNode('dist/main.js');
  }

  while (!ending) {
    if (changed) await rebuild();
    else
      await new Promise((resolve) => {
        wake = resolve;
      });
  }
  for (const watcher of watchers) watcher.close();
  murvo.child.kill('SIGTERM');
  await murvo.ended;
  await service.end();
});
