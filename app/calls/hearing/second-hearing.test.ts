import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type CallFix, createSecondHearing, type SecondHearingPorts } from './second-hearing';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A better ear that always hears the same. */
function start(heard: string, ports: Partial<SecondHearingPorts> = {}) {
  const fixes: CallFix[] = [];
  const logged: string[] = [];
  const recognize = vi.fn(async (_: Float32Array) => ({ text: heard }));
  const hearing = createSecondHearing({
    recognize,
    translate: async (text) => ({ text: text.toUpperCase() }),
    free: () => true,
    onFix: (fix) => fixes.push(fix),
    log: (line) => logged.push(line.replace('calls fix: ', '')),
    ...ports,
  });
  let id = 0;
  return {
    ...hearing,
    fixes,
    logged,
    recognize,
    /** Three seconds each. */
    say(text: string, { cont = false, tag = 'call', seconds = 3, pause = 0 } = {}) {
      const at = 3 * id++ + pause;
      hearing.piece({ id, at, end: at + 3, text, cont, samples: new Float32Array(seconds * 16_000) }, tag);
      return vi.advanceTimersByTimeAsync(0);
    },
  };
}

it('hears all between two pauses again, and translates it sentence by sentence', async () => {
  const { say, fixes, recognize, logged } = start(' «We cannot  go. It rains cats and dogs!» ');
  await say('we can not go it', { cont: true });
  expect(recognize).not.toHaveBeenCalled();
  await say('rains cats and docks');
  expect(recognize.mock.calls[0]?.[0]).toHaveLength(6 * 16_000);
  expect(fixes).toEqual([
    {
      ...{ tag: 'call', ids: [1, 2], id: 1, at: 0, end: 6 },
      ...{ text: 'We cannot go. It rains cats and dogs!', live: 'we can not go it rains cats and docks' },
      parts: [
        { at: 0, end: 2.2, text: 'We cannot go.', trans: 'WE CANNOT GO.', same: false },
        { at: 2.2, end: 6, text: 'It rains cats and dogs!', trans: 'IT RAINS CATS AND DOGS!', same: false },
      ],
    },
  ]);
  expect(logged).toEqual(['2 pieces heard again as 2 sentence(s) in 0 ms']);
});

it.each<[what: string, text: string, isHeard: boolean]>([
  ['a whole line', 'well-known words - all of them', false],
  ['a line that ends in half a word', 'the tele-', true],
  ['one that begins with the other half', '-phone rings', true],
  ['one with a half in the middle', 'the tele- phone', true],
])('looks again at %s: %s', async (_, text, isHeard) => {
  const { say, recognize } = start('');
  await say(text);
  expect(recognize).toHaveBeenCalledTimes(isHeard ? 1 : 0);
});

it.each([
  ['', 'kept as heard live (nothing of its length)'],
  ['short', 'kept as heard live (×0.50 of its length)'],
  ['invented words over noise', 'kept as heard live (×2.50 of its length)'],
])('does not believe «%s»', async (heard, line) => {
  const { say, fixes, logged } = start(heard);
  await say('five', { cont: true });
  await say('words');
  expect([fixes, logged]).toEqual([[], [line]]);
});

it('ends a stretch also at a piece without words, at a pause, at another call, and after 14 seconds', async () => {
  const { say, flush, fixes } = start('one and two.');
  await say('one an', { cont: true });
  await say('two', { cont: true });
  await say('');
  await say('one an', { cont: true });
  await say('two', { cont: true });
  await say('answer', { pause: 1 });
  await say('one an', { cont: true });
  await say('two', { cont: true });
  await say('hello', { tag: 'next' });
  await say('one an', { cont: true, seconds: 7 });
  await say('two', { cont: true, seconds: 7 });
  await say('one an', { cont: true });
  await say('two', { cont: true });
  flush();
  await vi.advanceTimersByTimeAsync(0);
  expect(fixes.map(({ tag, ids }) => [tag, ...ids])).toEqual([
    ['call', 1, 2],
    ['call', 4, 5],
    ['call', 7, 8],
    ['call', 10, 11],
    ['call', 12, 13],
  ]);
});

it('waits until nobody needs the ear, but no longer than it matters', async () => {
  let free = false;
  const { say, fixes } = start('one and two.', { free: () => free });
  await say('one an', { cont: true });
  await say('two');
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await say('one an', { cont: true });
  await say('two');
  await vi.advanceTimersByTimeAsync(6 * 60_000);
  free = true;
  await vi.advanceTimersByTimeAsync(400);
  expect(fixes.map(({ ids }) => ids)).toEqual([[3, 4]]);
});

it('goes on after a failure, keeps what cannot be translated, and is silent after a stop', async () => {
  const translate = vi.fn(async () => null);
  const { say, stop, fixes, logged, recognize } = start('one and two.', { translate });
  recognize.mockRejectedValueOnce(new Error('no model'));
  for (let time = 0; time < 3; time++) {
    await say('one an', { cont: true });
    const last = say('two');
    if (time === 2) stop();
    await last;
  }
  expect(logged[0]).toBe('not heard again (no model)');
  expect(fixes.map(({ parts }) => parts)).toEqual([[{ at: 6, end: 12, text: 'one and two.', trans: '', same: false }]]);
});
