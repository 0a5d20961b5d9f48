import { toldEar } from '../service/told-ear';
import { copied, copy } from './clipboard';
import { dictate } from './dictate';
import { MOST_GROWTH, memoryNow, TIDY } from './growth';
import type { Murvo } from './murvo';
import { onStage, type Stage } from './stage';
import { until } from './until';

const COUNT = Number(process.argv[2]) || 200;
/** By then everything has been loaded that dictation needs. */
const WARM = 40;

/** Each dictation has a text of its own, so that a lost one and one that came twice show. */
let number = 0;
const textOf = (one: number) => `Number ${one}.`;

const helpers = (murvo: Murvo) => murvo.processes().filter(({ name }) => name.startsWith('murvo-'));

async function endure({ desktop, murvo }: Stage): Promise<void> {
  const faults: string[] = [];
  const editor = await desktop.openEditor();
  await copy(desktop.session, 'mine');
  await editor.focus();
  const logged = murvo.log().length;
  const memory: number[] = [];
  let warm: ReturnType<typeof helpers> = [];
  while (number < COUNT) {
    number += 1;
    await dictate(desktop, murvo);
    // One that does not come is counted at the end.
    await until('the text', async () => (await editor.text()).includes(textOf(number))).catch(() => {});
    if (number === WARM) warm = helpers(murvo);
    if (number % WARM > 0 && number < COUNT) continue;
    memory.push(await memoryNow(murvo));
    console.log(`after ${number}: ${memory.at(-1)?.toFixed(0)} MB`);
  }
  if ((memory.at(-1) ?? 0) > (memory[0] ?? 0) * MOST_GROWTH) faults.push('the memory has grown');

  await until('the person’s own copy', async () => (await copied(desktop.session)) === 'mine').catch(() => {
    faults.push('the person’s own copy is gone from the clipboard');
  });
  const alive = new Set(helpers(murvo).map(({ id }) => id));
  for (const { id, name } of warm) if (!alive.has(id)) faults.push(`${name} has ended on the way`);
  const text = await editor.text();
  for (let one = 1; one <= COUNT; one++) {
    const times = text.split(textOf(one)).length - 1;
    if (times !== 1) faults.push(`text ${one} came ${times} times`);
  }
  const complaints = murvo
    .log()
    .slice(logged)
    .split('\n')
    .filter((line) => /\[(WARN|ERROR)\]/.test(line));
  // This desktop has no tray.
  faults.push(...complaints.filter((line) => !line.includes('tray')));
  console.log(`${COUNT} dictations, ${faults.length} faults`);
  for (const fault of faults) console.log(`- ${fault}`);
  if (faults.length > 0) process.exitCode = 1;
}

await onStage(endure, {
  service: { ear: toldEar(() => `number ${number}`) },
  environment: TIDY,
});
