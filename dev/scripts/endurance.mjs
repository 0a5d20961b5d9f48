// Dictates again and again on the virtual desktop and counts the texts, or hears a long call and counts its lines.
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';

command(async () => {
  await prepare({ desktop: true });
  const [what, ...parameters] = process.argv.slice(2);
  return what === 'call'
    ? runNode('dist/dev/long-call.js', { parameters }).ended
    : runNode('dist/dev/endurance.js', { parameters: what ? [what] : [] }).ended;
});
