/**
 * The sound of a call in a process of its own, which can be killed. Gets a command a line, as `["route", "start"]`, and
 * answers each on its fourth channel.
 */
import { writeSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { reasonOf } from '../../core/errors';
import { run } from '../../platform/run';
import { createSoundServer } from '../../platform/sound-server';
import { createReplyMicrophone } from './reply-microphone';
import { createRoute } from './route';

const [folder = '', lostEvery = '0'] = process.argv.slice(2);
let asked = 0;
let unanswered = '';
const sound = createSoundServer(async (...question) => {
  const answer = await run(...question);
  const isNext = Number(lostEvery) > 0 && ++asked % Number(lostEvery) === 0;
  const isLost = isNext || (unanswered !== '' && question[1].includes(unanswered));
  return isLost ? { ...answer, stdout: '' } : answer;
});
const log = (line: string) => console.log(new Date().toISOString().slice(14, 23), line);
const route = createRoute({ sound, log, file: path.join(folder, 'output.json') });
const microphone = createReplyMicrophone({ sound, log, file: path.join(folder, 'microphone.json') });
const both = (verb: 'start' | 'stop' | 'cleanup' | 'tidy') => Promise.all([route[verb](), microphone[verb]()]);
const parts: Record<string, Record<string, unknown>> = {
  server: {
    /** To any question with this word. */
    answersNothing(to: string) {
      unanswered = to;
    },
  },
  route,
  microphone,
  both: {
    start: () => both('start'),
    stop: () => both('stop'),
    cleanup: () => both('cleanup'),
    tidy: () => both('tidy'),
    quit() {
      route.stopNow();
      microphone.stopNow();
      process.exit();
    },
  },
};

let commands = 0;
for await (const line of createInterface(process.stdin)) {
  const [part, verb, ...parameters]: [string, string, ...unknown[]] = JSON.parse(line);
  const operation = parts[part]?.[verb];
  log(`> ${line}`);
  if (typeof operation !== 'function') throw new Error(`no ${part}.${verb}`);
  const number = commands++;
  const answer = (text: string) => writeSync(3, `${number} ${text}\n`);
  // Not awaited: the next command may come into the middle of this one.
  Promise.resolve(operation(...parameters)).then(
    () => answer('done'),
    (failure) => answer(reasonOf(failure)),
  );
}
