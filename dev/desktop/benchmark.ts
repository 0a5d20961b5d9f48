import { setTimeout as pause } from 'node:timers/promises';
import { createService } from '../service/service';
import { createDesktop, type Desktop } from './desktop';
import type { Murvo } from './murvo';
import { until } from './until';

interface Row {
  what: string;
  goal: string;
  /** The figure as text, and whether the goal is met. Without it the row tells what it waits for. */
  measure?(desktop: Desktop, murvo: Murvo): Promise<[string, boolean]>;
  waitsFor?: string;
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

/** From the start of the process to the first picture of the window. */
async function startUp(desktop: Desktop, murvo: Murvo): Promise<number> {
  const middle = { x: 700, y: 500, width: 200, height: 1 };
  const look = () => desktop.picture(middle).colourAt(0, 0);
  const empty = look();
  const started = performance.now();
  const [painted] = await Promise.all([
    until('the window on the screen', () => look() !== empty, { every: 2 }).then(() => performance.now()),
    murvo.start(),
  ]);
  return painted - started;
}

const rows: Row[] = [
  {
    what: 'start to usable window',
    goal: 'at most 1.0 s',
    async measure(desktop, murvo) {
      const times: number[] = [];
      for (let round = 0; round < 6; round++) {
        times.push(await startUp(desktop, murvo));
        await murvo.quit();
      }
      const seconds = median(times.slice(1)) / 1000;
      await murvo.start();
      return [`${seconds.toFixed(2)} s`, seconds <= 1];
    },
  },
  {
    what: 'trigger key to changed pill, our own share',
    goal: '50 ms median, 100 ms at the 99th percentile',
    waitsFor: 'dictation',
  },
  {
    what: 'key-up to text in the editor, service answering at once, without the listening tail',
    goal: '250 ms median',
    waitsFor: 'dictation',
  },
  {
    what: 'memory of all processes, both windows open, no speech model',
    goal: 'at most 220 MB',
    async measure(_, murvo) {
      await pause(3000);
      const megabytes = murvo.memory();
      return [`${megabytes.toFixed(0)} MB`, megabytes <= 220];
    },
  },
  {
    what: 'processor while idle',
    goal: 'under 0.5 % of one core',
    async measure(_, murvo) {
      const seconds = 20;
      const before = murvo.processorTime();
      await pause(seconds * 1000);
      const percent = ((murvo.processorTime() - before) / seconds) * 100;
      return [`${percent.toFixed(2)} %`, percent < 0.5];
    },
  },
];

const desktop = await createDesktop();
const service = await createService({ port: 0 });
try {
  const murvo = desktop.createMurvo({ settings: { apiBaseUrl: service.url } });
  console.log('| what | goal | measured |\n|---|---|---|');
  for (const { what, goal, measure, waitsFor } of rows) {
    const [figure, met] = measure ? await measure(desktop, murvo) : [`waits for ${waitsFor}`, true];
    console.log(`| ${what} | ${goal} | ${figure}${met ? '' : ' (missed)'} |`);
  }
  await murvo.quit();
} finally {
  await service.close();
  await desktop.end();
}
