import { toldEar } from '../service/told-ear';
import { dictate } from './dictate';
import { onStage } from './stage';
import { until } from './until';

const COUNT = Number(process.argv[2]) || 200;
/** By then everything has been loaded that dictation needs. */
const WARM = 20;
const MOST_GROWTH = 1.1;

/** Each dictation has a text of its own, so that a lost one and one that came twice show. */
let number = 0;
const textOf = (one: number) => `Number ${one}.`;

function report(text: string): boolean {
  const times = Array.from({ length: COUNT }, (_, index) => text.split(textOf(index + 1)).length - 1);
  const numbers = (isIt: (found: number) => boolean) => times.flatMap((found, index) => (isIt(found) ? index + 1 : []));
  const [lost, doubled] = [numbers((found) => found === 0), numbers((found) => found > 1)];
  console.log(`${COUNT} dictations, ${COUNT - lost.length} of their texts in the editor`);
  if (lost.length > 0) console.log(`lost: ${lost.join(', ')}`);
  if (doubled.length > 0) console.log(`more than once: ${doubled.join(', ')}`);
  return lost.length + doubled.length === 0;
}

await onStage(
  async ({ desktop, murvo }) => {
    const editor = await desktop.openEditor();
    await editor.focus();
    const before = murvo.log().length;
    let warm = 0;
    while (number < COUNT) {
      number += 1;
      await dictate(desktop, murvo);
      // One that does not come is counted at the end.
      await until('the text', async () => (await editor.text()).includes(textOf(number))).catch(() => {});
      if (number % WARM > 0 && number < COUNT) continue;
      const memory = murvo.memory();
      warm ||= memory;
      console.log(`after ${number}: ${memory.toFixed(0)} MB`);
    }
    const isWhole = report(await editor.text());
    const isFlat = murvo.memory() < warm * MOST_GROWTH;
    if (!isFlat) console.log('The memory has grown.');
    const complaints =
      murvo
        .log()
        .slice(before)
        .match(/^.*\[(WARN|ERROR)\].*$/gm) ?? [];
    console.log([`${complaints.length} complaints in the log`, ...complaints].join('\n'));
    if (!isWhole || !isFlat) process.exitCode = 1;
  },
  { ear: toldEar(() => `number ${number}`) },
);
