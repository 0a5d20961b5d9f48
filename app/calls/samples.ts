/** Its root mean square. Heard all day long: a plain loop is ten times as fast as "reduce" here. */
export function levelOf(sound: Float32Array): number {
  let sum = 0;
  for (let index = 0; index < sound.length; index++) sum += (sound[index] ?? 0) ** 2;
  return Math.sqrt(sum / sound.length);
}

/** How much it changes from one sample to the next, where a voice stands out of a rumble. */
export function changeOf(sound: Float32Array): number {
  let sum = 0;
  for (let index = 1; index < sound.length; index++) sum += ((sound[index] ?? 0) - (sound[index - 1] ?? 0)) ** 2;
  return Math.sqrt(sum / sound.length);
}

export function joinSamples(parts: readonly Float32Array[]): Float32Array {
  const whole = new Float32Array(parts.reduce((length, part) => length + part.length, 0));
  let place = 0;
  for (const part of parts) {
    whole.set(part, place);
    place += part.length;
  }
  return whole;
}
