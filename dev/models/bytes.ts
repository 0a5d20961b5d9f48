/** Numbers as the computer keeps them, lowest byte first: so all the model formats want them. */
export const int32 = (...values: number[]): Buffer => Buffer.from(Int32Array.from(values).buffer);
export const float32 = (...values: number[]): Buffer => Buffer.from(Float32Array.from(values).buffer);
export const int64 = (value: number): Buffer => Buffer.from(BigInt64Array.of(BigInt(value)).buffer);

export type Fill = (numbers: Float32Array | Uint16Array) => void;

export function filled<Numbers extends Float32Array | Uint16Array>(numbers: Numbers, fill: number | Fill): Buffer {
  if (typeof fill === 'number') numbers.fill(fill);
  else fill(numbers);
  return Buffer.from(numbers.buffer);
}
