import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import koffi from 'koffi';
import { measureCapture } from './capture-load';
import type { Desktop } from './desktop';
import { dictate } from './dictate';
import { LEFT_CONTROL, RIGHT_CONTROL } from './input';
import { fetchModel, useScriptedModels } from './models';
import { memoryOf, processesWith } from './processes';
import { SPEECH } from './sound';
import { onStage, type Stage } from './stage';
import { until } from './until';

interface Row {
  what: string;
  goal: string;
  /** The figure as text, and whether the goal is met. */
  measure(stage: Stage): Promise<[string, boolean]>;
}

const quantile = (values: readonly number[], part: number) =>
  values.toSorted((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * part))] ?? Number.NaN;

/** One line of the screen as text, to see that it has changed. */
function line(desktop: Desktop, x: number, y: number, width: number): string {
  const picture = desktop.picture({ x, y, width, height: 1 });
  return Array.from({ length: width }, (_, at) => picture.colourAt(at, 0)).join();
}

/** Presses keys from this process: a helper program would take longer to start than the pill to change. */
function openKeyboard(desktop: Desktop) {
  const x11 = koffi.load('libX11.so.6');
  const display = x11.func('void *XOpenDisplay(const char *)')(desktop.session.environment.DISPLAY);
  const flush = x11.func('int XFlush(void *)');
  const fake = koffi.load('libXtst.so.6').func('int XTestFakeKeyEvent(void *, uint, int, ulong)');
  const send = (down: number) => {
    for (const key of [LEFT_CONTROL, RIGHT_CONTROL]) fake(display, Number(key), down, 0);
    flush(display);
    return performance.now();
  };
  return { hold: () => send(1), release: () => send(0), close: () => x11.func('int XCloseDisplay(void *)')(display) };
}

/** From the start of the process to the first picture of the window. */
async function startUp({ desktop, murvo }: Stage): Promise<number> {
  const look = () => line(desktop, 700, 500, 100);
  const empty = look();
  const started = performance.now();
  const [painted] = await Promise.all([
    until('the window on the screen', () => look() !== empty, { every: 2 }).then(() => performance.now()),
    murvo.start(),
  ]);
  return painted - started;
}

let floor: Promise<number> | undefined;

/** Megabytes of the least that a program of this kind takes. */
async function measureFloor({ desktop: { build, session } }: Stage): Promise<number> {
  const { node, main } = await build();
  const folder = session.makeFolder('floor');
  writeFileSync(path.join(folder, 'empty.html'), '<!doctype html>');
  const program = session.start('floor', node, [path.join(path.dirname(main), 'dev/floor.js'), folder], {
    environment: { MURVO_FLOOR: session.folder },
  });
  await until('two empty windows', () => readFileSync(program.log, 'utf8').split('shown').length === 3);
  await pause(10_000);
  const size = memoryOf(processesWith(`MURVO_FLOOR=${session.folder}`));
  program.child.kill();
  await program.ended;
  return size;
}

/** How much more than the least it is. */
async function compareMemory(stage: Stage, most: number): Promise<[string, boolean]> {
  const size = memoryOf(stage.murvo.processes());
  floor ??= measureFloor(stage);
  const times = size / (await floor);
  return [`${times.toFixed(2)} times (${size.toFixed(0)} MB)`, times <= most];
}

/** Percent of one core. */
async function whileSpeaking({ desktop, murvo }: Stage): Promise<number> {
  const speech = path.join(desktop.session.home, 'speech.raw');
  writeFileSync(speech, Buffer.concat(new Array(5).fill(readFileSync(SPEECH))));
  const seconds = 8;
  const finished = murvo.timesLogged('dictation finished');
  let percent = 0;
  await dictate(desktop, murvo, async () => {
    const spoken = desktop.sound.speak(speech);
    await pause(2000);
    const before = murvo.processorTime();
    await pause(seconds * 1000);
    percent = ((murvo.processorTime() - before) / seconds) * 100;
    await spoken;
  });
  await until('the text', () => murvo.timesLogged('dictation finished') > finished, { within: 60_000 });
  await murvo.pill.until('__pill.state() === "idle"', { within: 60_000 });
  return percent;
}

/** A recording that hears silence after a word, so that its tail is as short as it gets. */
const TAIL = 80;
const ROUNDS = 30;

interface Times {
  pill: number[];
  text: number[];
}

let measured: Promise<Times> | undefined;

async function dictations({ desktop, murvo }: Stage): Promise<Times> {
  const editor = await desktop.openEditor();
  await editor.focus();
  const keyboard = openKeyboard(desktop);
  const times: Times = { pill: [], text: [] };
  const pill = () => line(desktop, 600, 968, 400);
  for (let round = 0; round < ROUNDS; round++) {
    const atRest = pill();
    const before = await editor.text();
    const live = murvo.timesLogged('microphone live');
    const held = keyboard.hold();
    await until('the pill to change', () => pill() !== atRest, { every: 1 });
    times.pill.push(performance.now() - held);
    await until('the microphone', () => murvo.timesLogged('microphone live') > live);
    await desktop.sound.sayWord();
    await pause(600);
    const released = keyboard.release();
    await until('the text', async () => (await editor.text()) !== before, { every: 1 });
    times.text.push(performance.now() - released - TAIL);
    await until('the pill to rest', () => pill() === atRest);
  }
  keyboard.close();
  return times;
}

async function heardByService(stage: Stage): Promise<Times> {
  const { control } = stage.service;
  const answer = { id: 'h1', final_text: 'Done. ', raw_text: 'done', language: 'en' };
  control.script({ path: '/v1/live*', status: 409, times: 0 }, { path: '/v1/dictate', body: answer, times: 0 });
  const times = await dictations(stage);
  control.reset();
  return times;
}

function timesOfDictations(stage: Stage): Promise<Times> {
  measured ??= heardByService(stage);
  return measured;
}

interface OwnEar {
  text: number[];
  /** Before the first use, with the model in memory, and without it again. */
  memory: number[];
  /** No process that came with the model is left. */
  isGone: boolean;
}

let ownEar: Promise<OwnEar> | undefined;

/** With a scripted model, whose own time does not count. */
async function heardHere(stage: Stage): Promise<OwnEar> {
  const { murvo, service } = stage;
  const memoryAtRest = async () => {
    await pause(20_000);
    return memoryOf(murvo.processes());
  };
  await murvo.quit();
  await useScriptedModels(murvo, service);
  await murvo.start();
  const before = await memoryAtRest();
  const processes = murvo.processes().length;
  await fetchModel(murvo);
  await murvo.main.evaluate("murvo.saveSettings({ listenOn: 'local' })");
  const { text } = await dictations(stage);
  const hearings = [...murvo.log().matchAll(/speech heard in (\d+) ms/g)].slice(-text.length);
  const loaded = await memoryAtRest();
  // Lets go of the model in the same way as half an hour without a dictation.
  await murvo.main.evaluate("murvo.localEarRemove('fast')");
  const memory = [before, loaded, await memoryAtRest()];
  const isGone = murvo.processes().length === processes;
  return { text: text.map((time, at) => time - Number(hearings[at]?.[1])), memory, isGone };
}

function withOwnEar(stage: Stage): Promise<OwnEar> {
  ownEar ??= heardHere(stage);
  return ownEar;
}

/** 16 kHz samples of one byte: from its middle the sound of a voice goes far, that of silence not at all. */
const MONITOR = ['--device=speakers.monitor', '--latency-msec=10', '--format=u8', '--rate=16000', '--channels=1'];
const isVoice = (sample: number) => Math.abs(sample - 128) > 3;

/** Seconds from the end of a sentence in a call to its subtitle. */
async function subtitles({ desktop, service, murvo }: Stage): Promise<number[]> {
  const { main, pill } = murvo;
  await main.evaluate("murvo.saveSettings({ callsCloud: true, callsFrom: 'en', callsTo: 'de' })");
  await main.evaluate('murvo.callsStart()');
  const file = path.join(desktop.session.home, 'played.raw');
  const monitor = desktop.session.start('monitor', 'parec', [...MONITOR, '--raw', file]);
  const times: number[] = [];
  for (let round = 0; round < 10; round++) {
    const translation = `Satz ${round}.`;
    const body = { text: `Sentence ${round}.`, lang: 'en', translation, ms: 0 };
    service.control.script({ path: '/v1/calls/cloud/piece', body, times: 0 });
    const shown = pill.until(`document.querySelector('#subBig').textContent === "${translation}"`, { every: 2 });
    await desktop.sound.play(SPEECH);
    await shown;
    const played = readFileSync(file);
    times.push((played.length - played.findLastIndex(isVoice)) / 16_000);
    // The last one has been read by then.
    await pause(3000);
    service.control.reset();
  }
  monitor.child.kill();
  await main.evaluate('murvo.callsStop()');
  return times;
}

/** Rest and memory first: after a dictation the microphone stays open for a while. */
const rows: Row[] = [
  {
    what: 'start to usable window',
    goal: 'at most 1.0 s',
    async measure(stage) {
      const times: number[] = [];
      for (let round = 0; round < 6; round++) {
        await stage.murvo.quit();
        times.push(await startUp(stage));
      }
      // The first start fills the caches.
      const seconds = quantile(times.slice(1), 0.5) / 1000;
      return [`${seconds.toFixed(2)} s`, seconds <= 1];
    },
  },
  {
    what: 'processor while idle',
    goal: 'under 0.5 % of one core',
    async measure({ murvo }) {
      const seconds = 20;
      // In its first minute the program still clears up after its start.
      await pause(60_000);
      const before = murvo.processorTime();
      await pause(seconds * 1000);
      const percent = ((murvo.processorTime() - before) / seconds) * 100;
      return [`${percent.toFixed(2)} %`, percent < 0.5];
    },
  },
  {
    what: 'memory of all processes at rest, both windows open, against two empty windows',
    goal: 'at most 1.35 times',
    measure: (stage) => compareMemory(stage, 1.35),
  },
  {
    what: 'processor while somebody speaks, the window in view',
    goal: 'under 40 % of one core',
    async measure(stage) {
      const percent = await whileSpeaking(stage);
      return [`${percent.toFixed(0)} %`, percent < 40];
    },
  },
  {
    what: 'the same while somebody speaks to a display of 3840 x 2160 at scale 2',
    goal: 'under 55 % of one core',
    async measure() {
      let percent = 0;
      const measureThere = async (stage: Stage) => {
        percent = await whileSpeaking(stage);
      };
      await onStage(measureThere, {
        desktop: { width: 3840, height: 2160 },
        environment: { QT_SCALE_FACTOR: '2' },
      });
      return [`${percent.toFixed(0)} %`, percent < 55];
    },
  },
  {
    what: 'the same while somebody speaks and the window is put away',
    goal: 'under 25 % of one core',
    async measure(stage) {
      await stage.murvo.main.evaluate('murvo.close()');
      const percent = await whileSpeaking(stage);
      await stage.murvo.startAgain();
      return [`${percent.toFixed(0)} %`, percent < 25];
    },
  },
  {
    what: 'trigger key to changed pill, our own share',
    goal: '50 ms median, 100 ms at the 99th percentile',
    async measure(stage) {
      const { pill } = await timesOfDictations(stage);
      const [median, worst] = [quantile(pill, 0.5), quantile(pill, 0.99)];
      return [`${median.toFixed(0)} ms, ${worst.toFixed(0)} ms`, median <= 50 && worst <= 100];
    },
  },
  {
    what: 'key-up to text in the editor, service answering at once, without the listening tail',
    goal: '250 ms median',
    async measure(stage) {
      const median = quantile((await timesOfDictations(stage)).text, 0.5);
      return [`${median.toFixed(0)} ms`, median <= 250];
    },
  },
  {
    what: `the same memory after ${ROUNDS} dictations`,
    goal: 'at most 1.5 times',
    async measure(stage) {
      await timesOfDictations(stage);
      await pause(20_000);
      return compareMemory(stage, 1.5);
    },
  },
  {
    what: "key-up to text in the editor with the ear on this computer, without the model's own time",
    goal: '250 ms median',
    async measure(stage) {
      const median = quantile((await withOwnEar(stage)).text, 0.5);
      return [`${median.toFixed(0)} ms`, median <= 250];
    },
  },
  {
    what: 'memory before the first use of the ear on this computer, with its model, and when that was let go',
    goal: 'no process of it stays',
    async measure(stage) {
      const { memory, isGone } = await withOwnEar(stage);
      return [memory.map((size) => `${size.toFixed(0)} MB`).join(', '), isGone];
    },
  },
  {
    what: 'processor for the sound of a call, while nobody speaks and while somebody does',
    goal: 'under 2 % and 5 % of one core',
    async measure({ desktop }) {
      const { noise, speech } = await measureCapture(desktop);
      return [`${noise.toFixed(1)} %, ${speech.toFixed(1)} %`, noise < 2 && speech < 5];
    },
  },
  {
    what: 'end of a sentence in a call to its translated subtitle, service answering at once',
    goal: '1.0 s median',
    async measure(stage) {
      const median = quantile(await subtitles(stage), 0.5);
      return [`${median.toFixed(2)} s`, median <= 1];
    },
  },
];

const [, , wanted = ''] = process.argv;

await onStage(async (stage) => {
  console.log('| what | goal | measured |\n|---|---|---|');
  for (const { what, goal, measure } of rows.filter((row) => new RegExp(wanted).test(row.what))) {
    const [figure, met] = await measure(stage);
    console.log(`| ${what} | ${goal} | ${figure}${met ? '' : ' (missed)'} |`);
  }
});
