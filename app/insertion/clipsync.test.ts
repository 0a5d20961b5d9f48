/*
 * Checks how incoming clips are folded into a history and how the service's answer becomes clips.
 * The table cases share one history, rebuilt for each case because mergeClips changes it in place.
 */
import { expect, it } from 'vitest';
import { mergeClips, remoteEntries } from './clipsync';

it.each([
  ['a newer clip goes on top', [{ text: ' new ', at: 9 }], ['new', 'b', 'a'], true],
  ['an older one goes to its place, and the oldest drops out', [{ text: 'old', at: 3 }], ['b', 'old', 'a'], true],
  ['a known text takes the later time', [{ text: 'a', at: 8 }], ['a', 'b', 'z'], true],
  ['a known text keeps a later time', [{ text: 'b', at: 1 }], ['b', 'a', 'z'], false],
  ['a clip without a time is the first to go', [{ text: 'garbled', at: 0 }], ['b', 'a', 'z'], true],
  ['blank ones do not count', [{ text: ' \n', at: 9 }], ['b', 'a', 'z'], false],
])('%s', (_name, incoming, texts, changed) => {
  const history = [
    { text: 'b', at: 5 },
    { text: 'a', at: 2 },
    { text: 'z', at: 1 },
  ];
  // The limit equals the history's length, so an added text costs the oldest clip. The clip with
  // time 0 is added, sorted last and cut off again: changed, yet with the same texts.
  expect(mergeClips(history, incoming, 3)).toBe(changed);
  expect(history.map(({ text }) => text)).toEqual(texts);
});

it('reads the service’s list, whatever is in it', () => {
  const items = [
    { text: 'a', created_at: '2026-01-02T03:04:05Z' },
    { text: 'b', created_at: 'soon' },
    { text: 1 },
    null,
  ];
  expect(remoteEntries({ items })).toEqual([
    { text: 'a', at: Date.UTC(2026, 0, 2, 3, 4, 5) },
    { text: 'b', at: 0 },
  ]);
  expect([remoteEntries(null), remoteEntries({})]).toEqual([[], []]);
});
