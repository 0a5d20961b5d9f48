import {
  askDefault,
  askList,
  askModules,
  load,
  type SoundModule,
  type SoundSteps,
  sure,
} from '../../platform/sound-steps';
import { makeDefault, moveStreams, setMute } from './changes';
import { askChosen, askStreams, isListed, isMurvos, isReal, nameOf, type Side, type SoundRecord } from './devices';
import type { Before, Memory } from './memory';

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
const DEVICES_COME_MS = 1000;

/** The person's sound as they had it, and nothing of ours left. */
export function createWayBack(rules: WayBackRules, memory: Memory, log: (line: string) => void) {
  const { side, name, isApart } = rules;
  const logOld = (module: SoundModule) => log(`an old module of ours went (${module.name} #${module.index})`);

  /** What is most likely the person's own. A headset that changes its profile goes, and comes under another ending. */
  function* firstReal(gone = ''): SoundSteps<string> {
    const devices = (yield* sure(() => askList(`${side}s`))) ?? [];
    const hardware = gone.slice(0, gone.lastIndexOf('.') + 1);
    const isSame = (device: SoundRecord) => hardware !== '' && nameOf(device).startsWith(hardware);
    const rankOf = (device: SoundRecord) => (isSame(device) ? -1 : rules.rank(device));
    const ranked = devices.filter((device) => isReal(nameOf(device))).sort((one, other) => rankOf(one) - rankOf(other));
    return nameOf(ranked[0]);
  }

  /** False: not all of it could be seen done. When there was nothing to do, the server has just begun anew. */
  function* unloadOurs(tell: (module: SoundModule) => void): SoundSteps<boolean> {
    for (let rounds = 0; rounds < 3; rounds++) {
      const ours = (yield* sure(askModules))?.filter(rules.isOurs);
      if (!ours?.length) return ours !== undefined && rounds > 0;
      for (const module of ours.reverse()) {
        yield ['unload-module', `${module.index}`];
        if (rounds === 0) tell(module);
      }
    }
    return false;
  }

  /**
   * The server gives a device that returns what it had before, but learns that only of one that is there. So there is
   * one of its name for a moment.
   */
  function* withDevice<Result>(device: string, isThere: boolean, steps: () => SoundSteps<Result>): SoundSteps<Result> {
    if (isThere) return yield* steps();
    const made = yield* load(`module-remap-${side}`, `${side}_name="${device}"`, `master=${rules.master}`);
    const result = yield* steps();
    if (made.index !== null) yield ['unload-module', `${made.index}`];
    return result;
  }

  /** Gives the device that the person has again. What could not be done stays in mind for the next look. */
  function* putBack(tell: (module: SoundModule) => void = () => {}): SoundSteps<string> {
    const before = memory.recall();
    if (!before) return '';
    let devices = yield* sure(() => askList(`${side}s`));
    const hasBegunAnew = devices !== null && !isListed(devices, name);
    if (hasBegunAnew) {
      // If the server still waits for our device, it takes it as the default at once. Otherwise it has another choice.
      yield* rules.build();
      yield FOLLOW_MS;
      devices = yield* sure(() => askList(`${side}s`));
    }
    const isThere = (device: string) => !devices || isListed(devices, device);
    const first = yield* sure(() => askDefault(side));
    const streams = yield* askStreams(side);

    const current = yield* askChosen(side, name);
    if (!current) return '';
    // Their latest choice, or the system's for a headset that has just come.
    const isChosen = !isMurvos(current);
    const device = isChosen ? current : before.device;
    if (!isApart && !isChosen && device) {
      const isDone = yield* withDevice(device, isThere(device), () => makeDefault(side, device, current));
      if (!isDone) return '';
      // Whoever muted themselves in the call must not be heard after it.
      const isMuted = devices?.find((listed) => nameOf(listed) === name)?.mute === true;
      if (isMuted) yield* setMute(side, device, true);
    }
    // Without our device they would all go to the default.
    if (!streams) return device;
    const homes: Before['streams'] = hasBegunAnew ? {} : before.streams;
    // A default that was chosen meanwhile has taken them along. Elsewhere they were put by hand.
    const taken = streams.filter(({ index, place }) => homes[index] && [name, first, current].includes(place));
    for (const { index } of taken) {
      const home = homes[index] ?? device;
      yield* withDevice(home, isThere(home), () => moveStreams(side, new Map([[index, home]])));
    }
    if (device && isThere(device)) {
      const left = ((yield* askStreams(side)) ?? []).filter(({ place }) => place === name);
      yield* moveStreams(side, new Map(left.map(({ index }) => [index, homes[index] ?? device])));
    }

    if (yield* unloadOurs(tell)) memory.forget();
    return device;
  }

  return {
    firstReal,
    putBack,

    /** For the quit, which may come into the middle of a start: its last command can be slower than all of these. */
    *putBackAtLast(): SoundSteps<void> {
      const homes = memory.recall()?.streams ?? {};
      const device = yield* putBack();
      if (!device || isApart) return;
      const devices = yield* askList(`short ${side}s`);
      const current = yield* askDefault(side);
      const isThere = devices !== null && isListed(devices, device);
      if (isThere && current && current !== device) yield* makeDefault(side, device, current);
      const strays = ((yield* askStreams(side)) ?? []).filter(({ index, place }) => homes[index] && place === device);
      yield* moveStreams(side, new Map(strays.map(({ index }) => [index, homes[index] ?? device])));
    },

    /** After a run that was killed, or a server that did not answer at the end. */
    *clearUp(): SoundSteps<void> {
      for (let tries = 0; tries < 3; tries++) {
        const isLeft = (yield* sure(askModules))?.some(rules.isOurs);
        const before = memory.recall();
        if (isLeft === false && !before) return;
        // Its devices come one by one when the server has just begun anew.
        if (!isLeft || tries > 0) yield DEVICES_COME_MS;
        if (isLeft === undefined) continue;
        if (!before) memory.keep({ device: yield* firstReal(), streams: {} });
        yield* putBack(logOld);
        if (!memory.now()) return;
      }
    },

    /** Leaves the default as it is. */
    *tidy(): SoundSteps<void> {
      yield* unloadOurs(logOld);
    },
  };
}
