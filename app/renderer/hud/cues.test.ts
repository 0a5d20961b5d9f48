/*
 * Checks how `createCues` queues sentences and turns their pages. The clock is just the number
 * given to `step`, so no test has to wait or fake a timer.
 */
import { expect, it } from 'vitest';
import { createCues } from './cues';

const cue = (id: string, text = id) => ({ id, text, orig: text });

/** A page for each part between bars. */
function start() {
  const cues = createCues((text) => text.split('|'));
  return { ...cues, text: () => cues.shown()?.text ?? null };
}

// One letter would need 45 ms and is raised to the minimum of 1100, so at 1099 one is left. Known
// ids are not queued again.
it('shows each sentence once, one after the other', () => {
  const cues = start();
  cues.take([cue('a')]);
  cues.step(0);
  cues.take([cue('a'), cue('b')]);
  expect([cues.step(1099), cues.text()]).toEqual([1, 'a']);
  cues.step(1100);
  expect(cues.text()).toBe('b');
  cues.take([cue('a'), cue('b')]);
  expect([cues.step(9000), cues.text()]).toEqual([null, 'b']);
});

// 40 letters at 45 ms make 1800. Of the three that arrive, "b" is dropped; two waiting halve the
// time to 900. "end" then gets 550, so by 2000 "c" is due.
it('turns the pages of a long sentence, faster when others wait, and lets only the newest two wait', () => {
  const cues = start();
  const long = 'x'.repeat(40);
  cues.take([cue('a', `${long}|end`)]);
  expect(cues.step(0)).toBe(1800);
  cues.take([cue('b'), cue('c'), cue('d')]);
  expect(cues.step(0)).toBe(900);
  cues.step(900);
  expect(cues.text()).toBe('end');
  cues.step(2000);
  expect(cues.text()).toBe('c');
});

// "two" is found again at its new place; once it is gone, the page number is cut to the last page.
it('keeps the page that is being read while the sentence grows', () => {
  const cues = start();
  cues.take([cue('a', 'one|two')]);
  cues.step(0);
  cues.step(1100);
  cues.take([cue('a', 'zero|one|two|three')]);
  expect(cues.text()).toBe('two');
  cues.take([cue('a', 'all in one')]);
  expect(cues.text()).toBe('all in one');
});

// `rest` empties the screen but remembers the ids, while `restart` forgets them too.
it('starts afresh after a silence, and with old numbers in another call', () => {
  const cues = start();
  cues.take([cue('a')]);
  cues.step(0);
  cues.rest();
  cues.take([cue('a')]);
  expect([cues.step(9000), cues.text()]).toEqual([null, null]);
  cues.restart();
  cues.take([cue('a', 'another')]);
  cues.step(9000);
  expect(cues.text()).toBe('another');
});
