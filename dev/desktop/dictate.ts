import type { Desktop } from './desktop';
import { LEFT_CONTROL, RIGHT_CONTROL } from './input';
import type { Murvo } from './murvo';
import { until } from './until';

export const BOTH_CONTROLS = [LEFT_CONTROL, RIGHT_CONTROL] as const;

/** Holds both Control keys while a word is said, or while something else happens. */
export async function dictate({ input, sound }: Desktop, murvo: Murvo, meanwhile = sound.sayWord): Promise<void> {
  const before = murvo.timesLogged('microphone live');
  await input.hold(...BOTH_CONTROLS);
  await until('the microphone', () => murvo.timesLogged('microphone live') > before);
  await meanwhile();
  await input.release(...BOTH_CONTROLS);
}
