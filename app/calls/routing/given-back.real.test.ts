/*
 * Plays whole calls on real sound servers and checks that the person's devices, apps and loudness
 * end up as they would have been without one. Commands go to the call program through `ask`, the
 * person's own doings through `pactl` and the computer's helpers. Much of what follows from them
 * comes later, so results are mostly polled. The seeded case lives one random story on two
 * computers, of which only the first has calls, and compares both at the end.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { describe, it, type TestContext } from 'vitest';
import type { Session } from '../../../dev/desktop/session';
import { SPEECH } from '../../../dev/desktop/sound';
import { installedSoundServers, type SoundServerKind } from '../../../dev/desktop/sound-server';
import { buildCall, type Computer, type Device, MICROPHONES, OUTPUTS, startCall, startComputer, wait } from './testing';

/** More by hand: SEEDS=40 npx vitest run --project real given-back */
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 3) }, (_, seed) => seed + Number(process.env.FROM ?? 1));

async function start(kind: SoundServerKind, { onTestFinished }: TestContext): Promise<Computer> {
  const computer = await startComputer(kind);
  // Before anything is opened, so that the computer is ended also when a later step here fails.
  onTestFinished(computer.end);
  await computer.choose('headset');
  await computer.choose('webcam');
  // Null leaves the stream to the default, so both devices have to be chosen before: music lands
  // on the headset and talk on the webcam.
  await computer.open('plays', 'music', null);
  await computer.open('plays', 'meeting', 'projector');
  await computer.open('records', 'talk', null);
  await computer.open('records', 'recorder', 'room.monitor');
  return computer;
}

/** Of what an app plays. */
async function loudestIn(session: Session, output: string): Promise<number> {
  // Player and recorder share one form, so the recorded bytes can be read as 16-bit samples just
  // as they are.
  const form = ['--raw', '--format=s16le', '--rate=16000', '--channels=1', '--latency-msec=20'];
  const heard = path.join(session.home, 'heard.raw');
  session.start('ear', 'parec', [...form, `--device=${output}.monitor`, heard]);
  await session.run('pacat', ['--playback', ...form, SPEECH]);
  // The copy gives the bytes a buffer of their own that begins at 0. 64,000 bytes are 32,000
  // samples, the first two seconds. Pure silence gives 0.
  return Math.max(...new Int16Array(new Uint8Array(readFileSync(heard)).buffer.slice(0, 64_000)));
}

/**
 * Names that stand here more than once are drawn more often: of twelve, `choose` comes three
 * times, `begin` and `plug` twice.
 */
const STEPS = [
  'begin',
  'begin',
  'end',
  'duck',
  'mute',
  'kill',
  'choose',
  'choose',
  'choose',
  'plug',
  'plug',
  'restart',
];

/** The same seed always gives the same run. */
function chance(seed: number) {
  let state = seed * 2_654_435_761;
  const random = (below: number) => {
    // The product can outgrow what a number holds exactly. It is rounded the same way each time,
    // so a seed still repeats.
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    // From 0 to one less than `below`: a state of 1,610,612,736 is three quarters of the range, so
    // 12 gives 9, which is `plug` in STEPS.
    return Math.floor((state / 2_147_483_648) * below);
  };
  // The list must not be empty: the cast would hide an undefined choice.
  return { random, pick: <Choice>(choices: readonly Choice[]): Choice => choices[random(choices.length)] as Choice };
}

// Many sound servers at once take their time on a busy computer. What is waited for has limits of its own.
describe.concurrent.each(installedSoundServers())('with %s', { timeout: 180_000 }, (kind) => {
  it('takes the apps to devices of its own and back to where they were', async (test) => {
    const { expect } = test;
    const computer = await start(kind, test);
    const before = await computer.state();
    expect(before.apps).toEqual({ music: 'headset', meeting: 'projector', talk: 'webcam', recorder: 'room.monitor' });

    const { ask } = startCall(computer.session, await buildCall(computer.session.makeFolder('program')), 0);
    expect(await ask('both', 'start')).toBe('done');
    // The meeting leaves the projector too, though it had been put there by itself. The recorder
    // stays: it records what an output plays, not the person's microphone.
    await expect.poll(computer.state).toEqual({
      output: 'murvo_call',
      microphone: 'murvo_mic_src',
      apps: { music: 'murvo_call', meeting: 'murvo_call', talk: 'murvo_mic_src', recorder: 'room.monitor' },
    });
    expect(await ask('both', 'stop')).toBe('done');
    await expect.poll(computer.state).toEqual(before);
    expect(await computer.isClean()).toBe(true);
  });

  it('lets the person be heard and hear through whatever they have, and mute themselves', async (test) => {
    const { expect } = test;
    const { pactl, session, choose } = await start(kind, test);
    const { ask } = startCall(session, await buildCall(session.makeFolder('program')), 0);
    const isMuted = async (device: string) => (await pactl('get-source-mute', device)).includes('yes');
    const loudness = async () => {
      const streams = (await pactl('list', 'sink-inputs')).split('Sink Input');
      const through = streams.find((stream) => stream.includes('Murvo-mic-through')) ?? '';
      // The word after Mute and the first percent, such as 'no 67'. Undefined while there is no
      // such stream.
      return /Mute: (\w+)[^%]*?(\d+)%/.exec(through)?.slice(1).join(' ');
    };

    // Muted when the call begins, and by the key that mutes the default microphone.
    await pactl('set-source-mute', 'webcam', '1');
    await ask('both', 'start');
    expect(await isMuted('murvo_mic_src')).toBe(true);
    // The other way round: what is done to our microphone has to reach the real one.
    await pactl('set-source-mute', 'murvo_mic_src', '0');
    await expect.poll(() => isMuted('webcam'), { timeout: 3000 }).toBe(false);

    // Servers give a stream the loudness that the last one of its name had.
    await ask('microphone', 'passThrough', false, 0.3);
    // Percents are cubic: the cube root of 0.3 is about 0.669, so 67.
    expect(await loudness()).toBe('no 67');
    await ask('server', 'answersNothing', 'sink-inputs');
    await ask('microphone', 'passThrough', false);
    await ask('server', 'answersNothing', '');
    // The same wish once more. It must not be skipped as already done when the one before could
    // not be seen.
    await ask('microphone', 'passThrough', false);
    // Only the mute counts: silence leaves the stream's percent as it was.
    expect(await loudness()).toMatch('yes');
    await ask('both', 'stop');
    await ask('both', 'start');
    expect(await loudness()).toBe('no 100');
    await ask('both', 'stop');

    // An equalizer plays on into a real output, and must not be led back into what it gets its sound from.
    await pactl('load-module', 'module-remap-sink', 'sink_name=equalizer', 'master=headset');
    await choose('equalizer');
    await ask('both', 'start');
    // The speech is played into the default, which is the call's own output now. It reaches the
    // headset only if the way through the equalizer is whole.
    expect(await loudestIn(session, 'headset')).toBeGreaterThan(1000);
    await ask('both', 'stop');
  });

  it('stays with a headset that changes from music to calls', async (test) => {
    const { pactl, session, choose, state } = await start(kind, test);
    const { ask, log } = startCall(session, await buildCall(session.makeFolder('program')), 0);
    // Answers with the module's number, which is needed to unload it below.
    const music = await pactl('load-module', 'module-null-sink', 'sink_name=bluetooth.AA.music');
    await choose('bluetooth.AA.music');
    await ask('route', 'start');
    // Loaded before the other one goes, so that there is something to go on to.
    await pactl('load-module', 'module-null-sink', 'sink_name=bluetooth.AA.calls');
    await pactl('unload-module', music.trim());
    const line = "the output bluetooth.AA.music went - the call's sound goes on to bluetooth.AA.calls";
    await test.expect.poll(() => readFileSync(log, 'utf8'), { timeout: 3000 }).toContain(line);
    await ask('route', 'stop');
    // The call is over by now, and the choice from before it must still hold when the device comes
    // back.
    await pactl('load-module', 'module-null-sink', 'sink_name=bluetooth.AA.music');
    await test.expect.poll(async () => (await state()).output).toBe('bluetooth.AA.music');
  });

  // PulseAudio tells nobody what it waits for.
  it.runIf(kind === 'pipewire')(
    'waits with the person for a headset that was off when the call began',
    async (test) => {
      const { expect } = test;
      const { session, choose, plug, unplug, state } = await startComputer(kind);
      test.onTestFinished(session.end);
      await choose('headset');
      await choose('webcam');
      // Chosen first and pulled out after, so that the call begins while both choices are of
      // devices that are away.
      await Promise.all([unplug('headset'), unplug('webcam')]);
      const { ask, log } = startCall(session, await buildCall(session.makeFolder('program')), 0);
      await ask('both', 'start');
      await plug('headset');
      const line = "the output headset is back - the call's sound goes there again";
      await expect.poll(() => readFileSync(log, 'utf8'), { timeout: 3000 }).toContain(line);
      await ask('both', 'stop');
      // The headset came back during the call, the microphone only after it: both ways have to end
      // at the person's choice.
      await plug('webcam');
      await expect.poll(state).toMatchObject({ output: 'headset', microphone: 'webcam' });
    },
  );

  // What PulseAudio's devices play on is as loud as they are, and would be heard and translated so.
  it.runIf(kind === 'pipewire')('gives the volume keys the call and the voice, and goes on hearing', async (test) => {
    const { expect } = test;
    const { pactl, session, choose } = await start(kind, test);
    const { ask } = startCall(session, await buildCall(session.makeFolder('program')), 0);
    const volume = async (device: string) => {
      const told = `${await pactl('get-sink-volume', device)}${await pactl('get-sink-mute', device)}`;
      // Each channel's percent, then 'yes' if it is muted: '50% 25% yes'.
      return [...told.matchAll(/(\d+)%|yes/g)].map(([part]) => part).join(' ');
    };
    // Uneven on purpose. Our output takes the loudest channel's 40% for both sides.
    await pactl('set-sink-volume', 'headset', '40%', '20%');
    await ask('route', 'start');
    expect(await volume('murvo_call')).toBe('40% 40%');
    await pactl('set-sink-volume', '@DEFAULT_SINK@', '+10%');
    // The balance stays: the right ear had 20 of 40, so with 50 it gets 25.
    await expect.poll(() => volume('headset'), { timeout: 3000 }).toBe('50% 25%');
    await pactl('set-sink-mute', '@DEFAULT_SINK@', '1');
    await expect.poll(() => volume('headset'), { timeout: 3000 }).toBe('50% 25% yes');
    // The headset is muted here, and the call's sound must still arrive in full where the program
    // listens.
    expect(await loudestIn(session, 'murvo_call')).toBeGreaterThan(1000);
    // Another output is as loud as it was.
    await choose('speakers');
    await expect.poll(() => volume('murvo_call'), { timeout: 3000 }).toBe('100% 100%');
    await ask('route', 'stop');
    // The headset keeps what the keys did while it was in use, and the speakers get none of it.
    expect([await volume('speakers'), await volume('headset')]).toEqual(['100% 100%', '50% 25% yes']);
  });

  it.for(SEEDS)('leaves the sound as it would be without a call (%i)', async (seed, test) => {
    const { expect } = test;
    const { random, pick } = chance(seed);
    // The second computer lives through the same story without a call, and shows what the first
    // has to look like.
    const [computer, other] = await Promise.all([start(kind, test), start(kind, test)]);
    const both = (work: (on: Computer) => Promise<unknown>) => Promise.all([computer, other].map(work));
    const script = await buildCall(computer.session.makeFolder('program'));
    const lostEvery = pick([0, 5, 9]);
    let call = startCall(computer.session, script, lostEvery);
    // By whether it is a microphone. Begins with what `start` has chosen.
    const chosen = new Map<boolean, Device>([
      [false, 'headset'],
      [true, 'webcam'],
    ]);
    // 0 is long ago: the choices made in `start` count as seen.
    let seenFrom = 0;
    // A killed run may have left something, and no cleanup was asked for since.
    let isToClean = false;
    const story: string[] = [`every ${lostEvery}th answer is lost`];
    const told = (what: string) => story.push(`${new Date().toISOString().slice(14, 23)} ${what}`);

    const ask = (...command: unknown[]) => {
      // The answer may never come: the program can be killed before.
      call.ask(...command).catch(() => {});
    };
    const startAgain = () => {
      call = startCall(computer.session, script, lostEvery);
    };
    const things: Record<string, () => unknown> = {
      async begin() {
        // PulseAudio tells which device it uses, and not that it waits for another one.
        for (const device of kind === 'pulseaudio' ? chosen.values() : []) {
          if (!computer.plugged.has(device)) await both(({ plug }) => plug(device));
        }
        // A new call needs time to see the choice too, so the wait begins again.
        seenFrom = Date.now();
        ask('both', 'start');
      },
      end: () => ask('both', 'stop'),
      duck: () => ask('route', 'duck', 0.3),
      mute: () => ask('microphone', 'passThrough', false),
      async kill() {
        await call.kill();
        startAgain();
        // As some seconds after every start.
        isToClean = random(2) === 0;
        if (!isToClean) ask('both', 'cleanup');
      },
      async choose() {
        const device = pick([...computer.plugged]);
        told(device);
        await both(({ choose }) => choose(device));
        seenFrom = Date.now();
        chosen.set((MICROPHONES as readonly string[]).includes(device), device);
      },
      async plug() {
        const device = pick<Device>([...OUTPUTS, ...MICROPHONES]);
        // These two stay in throughout, so the story cannot take away the last device.
        if (device === 'speakers' || device === 'built-in') return;
        told(device);
        const isIn = computer.plugged.has(device);
        // A choice that nobody had the time to see is lost with its device.
        const isUnseen = isToClean || Date.now() - seenFrom < 1500;
        // A microphone chosen 400 ms ago stays in. After 1500 ms it may go, unless a cleanup is
        // still due.
        if (isIn && isUnseen && [...chosen.values()].includes(device)) return;
        await both(({ plug, unplug }) => (isIn ? unplug(device) : plug(device)));
      },
      async restart() {
        await both(({ restart }) => restart());
        // Nobody chooses a device before the apps are back.
        await wait(1000);
      },
    };
    try {
      await call.ask('both', 'start');
      for (let step = 0; step < 8; step++) {
        const name = pick(STEPS);
        told(name);
        await things[name]?.();
        // The short waits let a step cut into the work of the one before.
        await wait(pick([0, 50, 300, 900]));
      }
      const ending = pick(['stop', 'quit', 'kill']);
      told(ending);
      if (ending === 'stop') {
        await call.ask('both', 'stop');
        await call.ask('both', 'tidy');
        if (isToClean) await call.ask('both', 'cleanup');
      } else if (ending === 'quit') {
        // Not awaited, as the program may be gone before it answers. Its end is what counts.
        ask('both', 'quit');
        await call.ended;
      } else {
        await call.kill();
        // Its last command may still be on the way. The program takes its time too.
        await wait(500);
        startAgain();
        await call.ask('both', 'cleanup');
      }
      // With all devices back, both computers can return to what was chosen, also where that had
      // been pulled out.
      for (const device of [...OUTPUTS, ...MICROPHONES]) {
        if (!computer.plugged.has(device)) await both(({ plug }) => plug(device));
      }
      told('looked at');
      // Either can take its time.
      const compare = async () => {
        const [mine, theirs] = await both(({ state }) => state());
        // Empty when they are alike. Otherwise both states, so that the failure shows where they
        // differ.
        return isDeepStrictEqual(mine, theirs) ? '' : JSON.stringify({ mine, theirs });
      };
      await expect.poll(compare, { timeout: 3000 }).toBe('');
      expect(await computer.isClean()).toBe(true);
    } catch (failure) {
      // To run a failed seed 7 alone: SEEDS=1 FROM=7.
      console.log(`${kind} ${seed}\n${story.join('\n')}\n\n${readFileSync(call.log, 'utf8')}`);
      throw failure;
    }
  });
});
