import {
  askDefault,
  askList,
  askModules,
  load,
  type SoundModule,
  type SoundSteps,
  sure,
} from '../../platform/sound-steps';
import { makeDefault, moveStreams, setLoudness } from './changes';
import { askStreams, isListed, isMurvos, isReal, nameOf, type Side, type SoundRecord } from './devices';
import type { Memory } from './memory';

export interface WayBackRules {
  side: Side;
  /** Of the device that apps get in place of the person's. */
  name: string;
  /** Whether nothing of the person's was touched. */
  isApart: boolean;
  /** Gives why it could not be made. */
  build(): SoundSteps<string>;
  /** Something to make other devices of for a moment. */
  master: string;
  /** Made for this device, in whichever run. */
  isOurs(module: SoundModule): boolean;
  /** The lower, the more likely it is what the person listens to, or speaks into. */
  rank(device: SoundRecord): number;
}

/** PipeWire brings what follows the default a little after it. */
export const FOLLOW_MS = 150;

/** The person's sound as they had it, and nothing of ours left. */
export function createWayBack(rules: WayBackRules, memory: Memory, log: (line: string) => void) {
  const { side, name, isApart } = rules;
  const logOld = (module: SoundModule) => log(`an old module of ours went (${module.name} #${module.index})`);

  /** What is most likely the person's own. */
  function* firstReal(): SoundSteps<string> {
    const devices = (yield* sure(() => askList(`${side}s`))) ?? [];
    const ranked = devices
      .filter((device) => isReal(nameOf(device)))
      .sort((one, other) => rules.rank(one) - rules.rank(other));
    return nameOf(ranked[0]);
  }

  /** False: not all of it could be seen done. */
  function* unloadOurs(tell: (module: SoundModule) => void): SoundSteps<boolean> {
    for (let rounds = 0; rounds < 3; rounds++) {
      const ours = (yield* sure(askModules))?.filter(rules.isOurs);
      if (!ours?.length) return ours !== undefined;
      for (const module of ours.reverse()) {
        yield ['unload-module', `${module.index}`];
        if (rounds === 0) tell(module);
      }
    }
    return false;
  }

  function* askHere(): SoundSteps<string[]> {
    const streams = (yield* askStreams(side)) ?? [];
    return streams.flatMap(({ index, place }) => (place === name ? [index] : []));
  }

  /** Gives the device that the person has again. What could not be done stays in mind for the next look. */
  function* putBack(tell: (module: SoundModule) => void = () => {}): SoundSteps<string> {
    const before = memory.now();
    if (!before) return '';
    const devices = yield* sure(() => askList(`${side}s`));
    const isThere = (device: string) => !devices || isListed(devices, device);
    const own = devices?.find((device) => nameOf(device) === name);
    const places = new Map<string, string>();
    for (const index of yield* askHere()) {
      const place = before.streams[index];
      if (place) places.set(index, place);
    }

    // The server gives a device that returns what it had before, but learns that only of one that is there.
    const away = [...new Set([before.device, ...places.values()])].filter((device) => device && !isThere(device));
    if (away.length > 0 && !own) yield* rules.build();
    for (const device of away) yield* load(`module-remap-${side}`, `${side}_name=${device}`, `master=${rules.master}`);

    const current = yield* sure(() => askDefault(side));
    // Their latest choice, or the system's for a headset that has just come.
    const isChosen = own !== undefined && current !== null && !isMurvos(current);
    const device = isChosen ? current : before.device;
    if (!isApart && !isChosen && device) {
      yield* makeDefault(side, device);
      // Whoever muted themselves in the call must not be heard after it.
      if (own?.mute === true) yield* setLoudness(side, (listed) => nameOf(listed) === device, 0);
    }
    yield* moveStreams(side, places);
    if (device) yield* moveStreams(side, new Map((yield* askHere()).map((index) => [index, device])));
    // A command of a start that the quit came into.
    if (!isApart && device && (yield* askDefault(side)) === name) yield* makeDefault(side, device);

    if (yield* unloadOurs(tell)) memory.forget();
    return device;
  }

  return {
    firstReal,
    putBack,

    /** After a run that was killed, or a server that did not answer at the end. */
    *clearUp(): SoundSteps<void> {
      const modules = yield* sure(askModules);
      if (!modules) return;
      const isLeft = modules.some(rules.isOurs);
      const before = memory.recall();
      if (before && !isLeft && !isApart) {
        // The server has begun anew. One that still waits for our device makes it the default at once.
        yield* rules.build();
        yield FOLLOW_MS;
        memory.keep({ ...before, streams: {} });
      } else if (!before && isLeft) memory.keep({ device: yield* firstReal(), streams: {} });
      yield* putBack(logOld);
    },

    /** Leaves the default as it is. */
    *tidy(): SoundSteps<void> {
      yield* unloadOurs(logOld);
    },
  };
}
