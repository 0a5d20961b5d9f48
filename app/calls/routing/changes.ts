import { askDefault, askList, type Loaded, load, type SoundSteps, sure } from '../../platform/sound-steps';
import { askStreams, nameOf, type Side, type SoundRecord } from './devices';

const MOVE = { sink: 'move-sink-input', source: 'move-source-output' } as const;
const TRIES = 4;
const LOOKS = 4;
const BETWEEN_LOOKS_MS = 25;

// PipeWire now and then forgets a change when the program that asked for it leaves. So it is asked until it is seen.

/** Unless somebody is quicker and chooses a third one. False: it could not be seen. */
export function* makeDefault(side: Side, device: string, instead: string): SoundSteps<boolean> {
  for (let looks = 0; looks < TRIES * LOOKS; looks++) {
    const now = yield* sure(() => askDefault(side));
    if (now !== instead) return now !== null;
    if (looks % LOOKS === 0) yield [`set-default-${side}`, device];
    else yield BETWEEN_LOOKS_MS;
  }
  return false;
}

/** By the streams' numbers. Gives those that the server will not move. */
export function* moveStreams(side: Side, places: ReadonlyMap<string, string>): SoundSteps<Set<string>> {
  const refused = new Set<string>();
  let left = [...places].map(([index, place]) => ({ index, place, now: '' }));
  for (let tries = 0; tries < TRIES && left.length > 0; tries++) {
    for (const { index, place, now } of left) {
      // PipeWire can miss the wish while it moves something else, and then never hears the same one again.
      if (now) yield [MOVE[side], index, now];
      const { ok } = yield [MOVE[side], index, place];
      if (!ok) refused.add(index);
    }
    for (let looks = 0; looks < LOOKS && left.length > 0; looks++) {
      if (looks > 0) yield BETWEEN_LOOKS_MS;
      const streams = yield* askStreams(side);
      if (!streams) continue;
      left = left.flatMap((move) => {
        const now = streams.find(({ index }) => index === move.index)?.place ?? move.place;
        return now === move.place || refused.has(move.index) ? [] : [{ ...move, now }];
      });
    }
  }
  return refused;
}

/** An output that nobody hears. PulseAudio's would begin with two seconds of silence if it could rewind. */
export function* loadSilentSink(...parameters: string[]): SoundSteps<Loaded> {
  const made = yield* load('module-null-sink', ...parameters, 'norewinds=1');
  return made.ok ? made : yield* load('module-null-sink', ...parameters);
}

/** The server's percents are cubic. */
export const percentOf = (level: number) => Math.round(Math.cbrt(level) * 100);

function isAsLoud({ mute, volume }: SoundRecord, level: number): boolean {
  if (mute !== !(level > 0)) return false;
  const channels = Object.values((volume ?? {}) as Record<string, { value_percent?: unknown }>);
  const isNear = (percent: unknown) => Math.abs(Number.parseInt(`${percent}`, 10) - percentOf(level)) <= 1;
  return !(level > 0) || channels.every(({ value_percent }) => isNear(value_percent));
}

/** A level of 0 is silence. False: no answer came. What is not there needs none. */
export function* setLoudness(
  what: Side | 'sink-input',
  isIt: (record: SoundRecord) => boolean,
  level: number,
): SoundSteps<boolean> {
  for (let tries = 0; tries < TRIES; tries++) {
    const records = yield* sure(() => askList(`${what}s`));
    if (!records) return false;
    const record = records.find(isIt);
    if (!record || isAsLoud(record, level)) return true;
    if (level > 0) yield [`set-${what}-volume`, `${record.index}`, `${percentOf(level)}%`];
    yield [`set-${what}-mute`, `${record.index}`, level > 0 ? '0' : '1'];
  }
  return false;
}

/** False: it could not be seen. */
export function* setMute(side: Side, device: string, isMuted: boolean): SoundSteps<boolean> {
  for (let tries = 0; tries < TRIES; tries++) {
    const record = (yield* sure(() => askList(`${side}s`)))?.find((listed) => nameOf(listed) === device);
    if (!record) return false;
    if (record.mute === isMuted) return true;
    yield [`set-${side}-mute`, device, isMuted ? '1' : '0'];
  }
  return false;
}

/** In the server's own steps: 65536 is full. */
const volumesOf = ({ volume }: SoundRecord) =>
  Object.values((volume ?? {}) as Record<string, { value?: unknown }>).map(({ value }) => Number(value) || 0);
/** The loudest channel's: they differ when one ear hears more than the other. */
export const volumeOf = (device: SoundRecord) => Math.max(0, ...volumesOf(device));
/** Some devices know rough steps only. */
export const isAlike = (one: number, other: number) => Math.abs(one - other) < 700;

/** Leaves the channels' balance as it is. False: it could not be seen. */
export function* setVolume(side: Side, device: string, next: number): SoundSteps<boolean> {
  for (let tries = 0; tries < TRIES; tries++) {
    const record = (yield* sure(() => askList(`${side}s`)))?.find((listed) => nameOf(listed) === device);
    if (!record) return false;
    const now = volumeOf(record);
    if (isAlike(now, next)) return true;
    const channels = volumesOf(record).map((volume) => Math.round(now > 0 ? (volume / now) * next : next));
    yield [`set-${side}-volume`, device, ...channels.map(String)];
  }
  return false;
}
