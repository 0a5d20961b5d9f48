// Dictates again and again on the virtual desktop, and counts the texts.
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';

command(async () => {
  await prepare({ desktop: true });
  return runNode('dist/dev/endurance.js', { parameters: process.argv.slice(2) }).ended;
});
