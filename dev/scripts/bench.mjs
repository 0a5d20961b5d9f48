// Measures speed and size on the virtual desktop.
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';

command(async () => {
  await prepare({ desktop: true });
  // "speaks": only the rows that say so. "idle|at rest": those of either kind.
  return runNode('dist/dev/benchmark.js', { parameters: process.argv.slice(2) }).ended;
});
