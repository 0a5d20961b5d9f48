import { expect, it } from 'vitest';
import { createFrameReader, frameHead } from './frames';

it('finds the frames however the stream is cut', () => {
  const sent = [
    { json: '{"text":"früh"}', bytes: Buffer.alloc(0) },
    { json: '{}', bytes: Buffer.from([1, 2, 3]) },
    { json: '{"last":true}', bytes: Buffer.alloc(5000, 9) },
  ];
  const stream = Buffer.concat(
    sent.flatMap(({ json, bytes }) => [frameHead(Buffer.from(json), bytes), Buffer.from(json), bytes]),
  );
  for (const size of [1, 7, 24, 4096, stream.length]) {
    const read = createFrameReader();
    const found = [];
    for (let at = 0; at < stream.length; at += size) found.push(...read(stream.subarray(at, at + size)));
    expect(found).toEqual(sent);
  }
});
