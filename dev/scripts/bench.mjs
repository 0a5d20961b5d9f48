// Measures speed and size on the virtual desktop.
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';

command(async () => {
  await prepare({ desktop: true });
  return runNode('dist/dev/benchmark.js').ended;
});
