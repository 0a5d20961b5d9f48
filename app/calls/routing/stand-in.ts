import { reasonOf } from '../../core/errors';
import type { SoundServer } from '../../platform/sound-server';
import {
  askChoice,
  askDefault,
  askList,
  askModules,
  isPipeWire,
  load,
  type SoundSteps,
  sure,
} from '../../platform/sound-steps';
import { makeDefault, moveStreams, percentOf, setLoudness } from './changes';
import {
  askChosen,
  askStreams,
  isListed,
  isMurvos,
  isReal,
  nameOf,
  propertyOf,
  type SoundRecord,
  type SoundStream,
} from './devices';
import { createMemory } from './memory';
import { createSameLoudness, type Shared } from './same-loudness';
import { createWayBack, FOLLOW_MS, type WayBackRules } from './way-back';

export interface StandInPorts {
  sound: SoundServer;
  log(line: string): void;
  /** Where to note what the person had. */
  file: string;
}

/** For a check with sound of its own: nothing of the person's is touched. */
export interface Apart {
  name: string;
  /** The one device that the sound goes on to, or comes from. */
  real: string;
  moves(stream: SoundRecord): boolean;
}

/** In what outputs and microphones differ. */
export interface StandInRules extends Omit<WayBackRules, 'isApart'> {
  apart: Apart | undefined;
  /** Carries the sound between this device and the real one. */
  loopback(real: string): readonly string[];
  /** As its stream is named. */
  loopName: string;
  /** Whether nothing can begin without it. */
  needsLoopback: boolean;
  /** What the person's device and ours have in common. */
  shares(isPipeWire: boolean): Shared;
  /** Whether a stream has to come to this device. */
  moves(stream: SoundStream, real: string): boolean;
  /** Calls for a look at the devices; and for one at the streams too. */
  events: RegExp;
  newStream: RegExp;
  says: {
    none: string;
    now(device: string, was: string): string;
    goesOn(was: string, device: string): string;
    noOther(was: string): string;
    isBack(device: string): string;
    loopAgain: string;
    on(real: string): string;
    off(device: string): string;
  };
}

const REFUSED_MAX = 3;
const GATHER_MS = 250;
/** A device can be missing from a single list. */
const GONE_MS = 150;
const NEW_LOOPBACK_MS = 1500;
const BETWEEN_LEVELS_MS = 40;
const SERVER_AWAY_MS = 500;

/**
 * A device of Murvo's own in the place of the person's output or microphone. Whatever happens meanwhile, the person gets
 * back what they had: their device, and every app where they had put it.
 */
export function createStandIn({ sound, log, file }: StandInPorts, rules: StandInRules) {
  const { side, name, apart, says } = rules;
  const memory = createMemory(file);
  const { firstReal, putBack, putBackAtLast, clearUp, tidy } = createWayBack(
    { ...rules, isApart: !!apart },
    memory,
    log,
  );
  let isOn = false;
  /** Where the sound goes on to, or comes from; and where it does when that device is there. */
  let real = '';
  let wanted = '';
  let level = 1;
  let levelsAsked = 0;
  let loop: number | null = null;
  let loopMadeAt = 0;
  const loudness = createSameLoudness(side, name);
  const refused = new Map<string, number>();
  let hasNewStream = false;
  let isLookDue = false;
  let lookSoon = () => {};
  let stopWatching = () => {};

  const listDevices = () => askList(`short ${side}s`);
  /** A headset that is off: the default is only what there is until it comes. */
  function* chosenButAway(): SoundSteps<string> {
    const chosen = yield* askChoice(side);
    const devices = yield* sure(listDevices);
    return chosen && isReal(chosen) && devices && !isListed(devices, chosen) ? chosen : '';
  }
  /** By both: the number of a module that has gone is given to the next one. */
  const isLoop = (stream: SoundRecord) =>
    Number(stream.owner_module) === loop && propertyOf(stream, 'media.name') === rules.loopName;

  let last: Promise<unknown> = Promise.resolve();
  /** One after the other: each finds the server as the one before has left it. */
  function inTurn<Result>(steps: () => SoundSteps<Result>): Promise<Result> {
    const turn = last.then(() => sound.follow(steps()));
    last = turn.catch(() => {});
    return turn;
  }

  function* ourLoops(): SoundSteps<number[]> {
    const modules = (yield* sure(askModules)) ?? [];
    return modules.flatMap((module) =>
      module.name === 'module-loopback' && rules.isOurs(module) ? [module.index] : [],
    );
  }

  /** Gives why it could not be made. */
  function* makeLoop(): SoundSteps<string> {
    // With two of them everything would be heard twice.
    yield* unloadLoops();
    const made = yield* load('module-loopback', ...rules.loopback(real));
    loop = made.index ?? (made.ok ? ((yield* ourLoops()).at(-1) ?? null) : null);
    loopMadeAt = performance.now();
    if (loop === null) return `no loopback: ${made.error}`;
    // Always: the server gives it the loudness that the last one had, which may be none.
    yield* setLoudness('sink-input', isLoop, level);
    // Until then nobody asks whether it is still there.
    setTimeout(() => lookSoon(), NEW_LOOPBACK_MS).unref();
    return '';
  }

  function* unloadLoops(): SoundSteps<void> {
    for (const old of yield* ourLoops()) yield ['unload-module', `${old}`];
    loop = null;
  }

  function* goOnWith(device: string): SoundSteps<void> {
    const before = memory.now()?.streams ?? {};
    // What comes out of our device must not go round into it.
    const circling =
      (yield* askStreams(side))?.filter(({ place, partOf }) => place === name && partOf === device) ?? [];
    yield* moveStreams(side, new Map(circling.map(({ index }) => [index, before[index] ?? device])));
    real = device;
    yield* makeLoop();
    yield* loudness.match(real);
  }

  function* bringStreams(): SoundSteps<void> {
    hasNewStream = false;
    const streams = yield* askStreams(side);
    const before = memory.now();
    if (!streams || !before) return;
    // Another default that was chosen has taken them all along: the next look sees to it.
    if (!apart && (yield* askChosen(side, name)) !== name) return;
    const listed = new Set(streams.map(({ index }) => index));
    for (const index of refused.keys()) if (!listed.has(index)) refused.delete(index);

    const coming = streams.filter(
      (stream) =>
        stream.place !== '' &&
        !isMurvos(stream.place) &&
        stream.module !== loop &&
        (refused.get(stream.index) ?? 0) < REFUSED_MAX &&
        (!apart || apart.moves(stream.record)) &&
        rules.moves(stream, real),
    );
    const places = Object.entries(before.streams).filter(([index]) => listed.has(index));
    for (const { index, place } of coming) places.push([index, place]);
    memory.keep({ ...before, streams: Object.fromEntries(places) });
    const stuck = yield* moveStreams(side, new Map(coming.map(({ index }) => [index, name])));
    for (const index of stuck) refused.set(index, (refused.get(index) ?? 0) + 1);
  }

  /**
   * Makes our device the default. One that is chosen instead of the `known` default is where the sound goes on to, or
   * comes from; one that the server only has because the known one has gone is so for the time being.
   */
  function* takeOver(known: string): SoundSteps<void> {
    if (!apart) {
      let current = yield* askChosen(side, name);
      // It takes a while, in which yet another one can be chosen.
      while (current && current !== known && !isMurvos(current)) {
        const before = memory.now();
        const devices = yield* sure(listDevices);
        const isChosen = !devices || isListed(devices, known);
        if (before && isChosen) memory.keep({ ...before, device: current });
        if (isReal(current)) {
          if (isChosen) wanted = current;
          if (current !== real) {
            log(says.now(current, real));
            yield* goOnWith(current);
          }
        }
        known = current;
        current = yield* askChosen(side, name);
      }
      if (current && current !== name) yield* makeDefault(side, name, current);
      // What plays elsewhere after that was put there, and shall be again.
      yield FOLLOW_MS;
    }
    yield* bringStreams();
  }

  function* setUp(): SoundSteps<void> {
    const why = yield* rules.build();
    if (why) throw new Error(why);
    // The person may have turned it down in an earlier call.
    yield* setLoudness(side, (device) => nameOf(device) === name, 1);
    const noLoop = yield* makeLoop();
    if (noLoop && rules.needsLoopback) throw new Error(noLoop);
    if (!apart) loudness.begin(rules.shares(yield* isPipeWire()));
    yield* loudness.match(real);
  }

  function* look(): SoundSteps<void> {
    if (!isOn) return;
    let devices = yield* sure(listDevices);
    if (!devices) return;
    if (!isListed(devices, name) || !isListed(devices, real)) {
      yield GONE_MS;
      devices = yield* sure(listDevices);
      if (!devices) return;
    }
    if (!isListed(devices, name)) {
      log('the sound server has begun anew');
      const device = memory.now()?.device ?? '';
      // It gives the numbers of the old streams to others.
      memory.keep({ device, streams: {} });
      yield* setUp();
      yield FOLLOW_MS;
      yield* takeOver(device);
    }

    const current = yield* sure(() => askDefault(side));
    if (!apart && current && isReal(current)) return yield* takeOver(name);

    if (!isListed(devices, real)) {
      const other = isListed(devices, wanted) ? wanted : apart ? '' : yield* firstReal(real);
      if (other) {
        log(says.goesOn(real, other));
        yield* goOnWith(other);
      } else if (loop !== null) {
        log(says.noOther(real));
        yield* unloadLoops();
      }
    } else if (wanted !== real && isListed(devices, wanted)) {
      log(says.isBack(wanted));
      yield* goOnWith(wanted);
    } else if (performance.now() - loopMadeAt > NEW_LOOPBACK_MS) {
      const streams = yield* askList('sink-inputs');
      if (loop === null || (streams && !streams.some(isLoop))) {
        log(says.loopAgain);
        yield* makeLoop();
      }
    }
    // What has just begun to play is not heard until then.
    if (hasNewStream) yield* bringStreams();
    yield* loudness.match(real);
  }

  function watch(): void {
    let timer: NodeJS.Timeout | undefined;
    lookSoon = () => {
      timer ??= setTimeout(() => {
        timer = undefined;
        // On a busy computer more and more of them would keep waiting whoever ends the call or mutes the person.
        if (isLookDue) return;
        isLookDue = true;
        const lookNow = () => {
          isLookDue = false;
          return look();
        };
        inTurn(lookNow).catch((failure) => log(reasonOf(failure)));
      }, GATHER_MS);
    };
    const stop = sound.watch(
      (events) => {
        hasNewStream ||= rules.newStream.test(events);
        if (rules.events.test(events)) lookSoon();
      },
      () => {
        clearTimeout(timer);
        timer = setTimeout(watch, SERVER_AWAY_MS);
      },
    );
    // Nobody tells of what has come before the server was listened to.
    hasNewStream = true;
    lookSoon();
    stopWatching = () => {
      clearTimeout(timer);
      stop();
    };
  }

  return {
    isOn: () => isOn,
    real: () => real,
    beside: loudness.beside,

    start: (): Promise<void> =>
      inTurn(function* () {
        if (isOn) return;
        yield* clearUp();
        const current = yield* sure(() => askDefault(side));
        // What an earlier call has left must be done first: it knows what the person had.
        if (!current || memory.now()) throw new Error('the sound server does not answer');
        real = apart?.real ?? (isReal(current) ? current : yield* firstReal());
        if (!real) throw new Error(says.none);
        const away = apart ? '' : yield* chosenButAway();
        wanted = away || real;
        level = 1;
        memory.keep({ device: away || (apart || isMurvos(current) ? real : current), streams: {} });
        try {
          yield* setUp();
          yield* takeOver(current);
        } catch (failure) {
          yield* putBack();
          throw failure;
        }
        isOn = true;
        watch();
        log(says.on(real));
      }),

    stop: (): Promise<void> =>
      inTurn(function* () {
        stopWatching();
        if (!isOn) return;
        isOn = false;
        log(says.off(yield* putBack()));
      }),

    /** For the quit. */
    stopNow(): void {
      stopWatching();
      isOn = false;
      sound.followNow(putBackAtLast());
    },

    /** Of several that wait, only the latest counts. */
    setLevel(next: number, inSteps = 1): Promise<void> {
      const asked = ++levelsAsked;
      return inTurn(function* () {
        if (!isOn || asked !== levelsAsked || next === level) return;
        const stream = inSteps > 1 ? (yield* askList('sink-inputs'))?.find(isLoop) : undefined;
        for (let step = 1; stream && step < inSteps; step++) {
          const percent = percentOf(level + ((next - level) * step) / inSteps);
          yield ['set-sink-input-volume', `${stream.index}`, `${percent}%`];
          yield BETWEEN_LEVELS_MS;
        }
        if (!(yield* setLoudness('sink-input', isLoop, next))) return;
        level = next;
      });
    },

    cleanup: (): Promise<void> =>
      inTurn(function* () {
        if (!isOn) yield* clearUp();
      }),

    /** A look after a call. The default stays as it is, unless it could not be given back at the end. */
    tidy: (): Promise<void> =>
      inTurn(function* () {
        if (!isOn) yield* memory.recall() ? clearUp() : tidy();
      }),
  };
}
