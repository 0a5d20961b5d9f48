import { chmodSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { CallRecord } from '../../app/shared/calls';
import { MOST_GROWTH, memoryNow, TIDY } from './growth';
import { fetchModel, useScriptedModels } from './models';
import { SPEECH } from './sound';
import { onStage, type Stage } from './stage';
import { until } from './until';

const MINUTES = Number(process.argv[2]) || 120;
const TIMES_FASTER = 30;
const PAUSE_S = 1;
const RATE = 16_000;

/** Stands in for the recorder: the same sentence with a pause behind it, again and again, faster than anybody speaks. */
const RECORDER = `
  const { readFileSync } = require('node:fs');
  const bytes = readFileSync(${JSON.stringify(SPEECH)});
  const sentence = new Float32Array(bytes.length / 2 + ${PAUSE_S * RATE});
  for (let at = 0; at < bytes.length / 2; at++) sentence[at] = bytes.readInt16LE(2 * at) / 32768;
  const length = ${MINUTES * 60 * RATE};
  const began = Date.now();
  let sent = 0;
  function send() {
    const due = Math.min(length, ((Date.now() - began) / 1000) * ${TIMES_FASTER * RATE});
    // What nobody has read yet would count as the program's memory.
    while (sent < due && !process.stdout.writableNeedDrain) {
      const from = sent % sentence.length;
      const part = sentence.slice(from, from + 960);
      sent += part.length;
      process.stdout.write(Buffer.from(part.buffer));
    }
  }
  process.stdout.on('error', () => process.exit());
  setInterval(send, 2);`;

const SHOWS_LAST = `(() => {
  const bottomOf = (selector) => document.querySelector(selector).getBoundingClientRect().bottom;
  return Math.abs(bottomOf('#calls-lines') - bottomOf('#calls-lines .ln:last-child')) < 20;
})()`;

const SENTENCE_S = readFileSync(SPEECH).length / 2 / RATE + PAUSE_S;

async function hear({ desktop, service, murvo }: Stage): Promise<void> {
  const { main, data } = murvo;
  const faults: string[] = [];
  await murvo.quit();
  await useScriptedModels(murvo, service);
  const tools = desktop.session.makeFolder('tools');
  writeFileSync(path.join(tools, 'recorder.cjs'), RECORDER);
  writeFileSync(path.join(tools, 'parec'), `#!/bin/sh\nexec "${process.execPath}" "${tools}/recorder.cjs"\n`);
  chmodSync(path.join(tools, 'parec'), 0o755);
  desktop.session.giveToUser(tools);
  Object.assign(murvo.environment, TIDY, { PATH: `${tools}:${desktop.session.environment.PATH}` });
  await murvo.start();
  await fetchModel(murvo);
  const logged = murvo.log().length;
  await main.evaluate('U2.show("calls")');
  await main.evaluate('murvo.callsStart()');
  const seconds = async () => Number(await main.evaluate('murvo.callsStatus().then(({ seconds }) => seconds)'));

  const memory: number[] = [];
  for (let part = 1; part <= 8; part++) {
    const at = (part / 8) * MINUTES * 60;
    await until(`minute ${at / 60}`, async () => (await seconds()) >= at - 1, { within: 600_000, every: 500 });
    memory.push(await memoryNow(murvo));
    console.log(`after ${(at / 60).toFixed(0)} minutes: ${memory.at(-1)?.toFixed(0)} MB`);
  }
  if ((memory.at(-1) ?? 0) > (memory[1] ?? 0) * MOST_GROWTH) faults.push('the memory has grown');
  await until('the last line', () => main.evaluate('murvo.callsStatus().then(({ waiting }) => waiting === 0)'));
  if (!(await main.evaluate(SHOWS_LAST))) faults.push('the window does not show the last line');
  await main.evaluate('murvo.callsStop()');
  await pause(1000);

  const [file = ''] = readdirSync(path.join(data, 'calls'));
  const { lines } = JSON.parse(readFileSync(path.join(data, 'calls', file), 'utf8')) as CallRecord;
  const expected = Math.floor((MINUTES * 60) / SENTENCE_S);
  const missing = Array.from({ length: expected }, (_, index) => (index + 0.5) * SENTENCE_S).filter(
    (middle) => !lines.some(({ at, end }) => at < middle && end > middle - PAUSE_S),
  );
  if (missing.length > 0) faults.push(`${missing.length} sentences are missing, the first at ${missing[0]} s`);
  const complaints = murvo.log().slice(logged).split('\n');
  faults.push(...complaints.filter((line) => /\[(WARN|ERROR)\]|could not hear/.test(line) && !line.includes('tray')));
  console.log(`${lines.length} lines of ${expected} sentences, ${faults.length} faults`);
  for (const fault of faults) console.log(`- ${fault}`);
  if (faults.length > 0) process.exitCode = 1;
}

await onStage(hear);
