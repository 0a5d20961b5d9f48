import { askList, type SoundSteps } from '../../platform/sound-steps';
import { isAlike, setMute, setVolume, volumeOf } from './changes';
import { nameOf, type Side } from './devices';

/** What keys and mixers change on one of two devices and have to change on the other as well. */
export interface Shared {
  mute: boolean;
  volume: boolean;
}

const FULL = 65_536;

/** Keeps our device as loud as the one that stands behind it, whichever of them the person turns up, down or off. */
export function createSameLoudness(side: Side, name: string) {
  let shared: Shared = { mute: false, volume: false };
  let isMuted = false;
  let volume = FULL;
  let beside = 1;

  return {
    /** How loud something has to be that goes past our device, next to what goes through it. */
    beside: () => beside,

    /** Ours is new, and as loud as can be: it is to follow the other. */
    begin(next: Shared): void {
      shared = next;
      isMuted = false;
      volume = FULL;
      beside = 1;
    },

    *match(real: string): SoundSteps<void> {
      const devices = yield* askList(`${side}s`);
      const ours = devices?.find((device) => nameOf(device) === name);
      const theirs = devices?.find((device) => nameOf(device) === real);
      if (!ours || !theirs) return;
      // The server's steps are cubic.
      if (!shared.volume) beside = ours.mute === true ? 0 : (volumeOf(ours) / FULL) ** 3;

      if (shared.mute && typeof ours.mute === 'boolean' && typeof theirs.mute === 'boolean') {
        // Whichever was changed.
        const next = ours.mute === isMuted ? theirs.mute : ours.mute;
        const isDone = ours.mute === theirs.mute || (yield* setMute(side, next === ours.mute ? real : name, next));
        if (isDone) isMuted = next;
      }
      if (shared.volume) {
        const [mine, other] = [volumeOf(ours), volumeOf(theirs)];
        const isMine = !isAlike(mine, volume);
        const next = isMine ? mine : other;
        if (isAlike(mine, other) || (yield* setVolume(side, isMine ? real : name, next))) volume = next;
      }
    },
  };
}
