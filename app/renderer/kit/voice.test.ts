import { expect, test } from 'vitest';
import { createVoice } from './voice';

test('what was heard travels evenly, however many pictures a second show it', () => {
  for (const rate of [30, 60, 144]) {
    const voice = createVoice();
    voice.push(1000, 1);
    // How far the one loud sound has come in each picture, in steps.
    const ways: number[] = [];
    let pushes = 0;
    for (let picture = 1; picture <= rate / 5; picture++) {
      const now = 1000 + (picture * 1000) / rate;
      const before = voice.drift(now);
      voice.push(now, 0);
      const after = voice.drift(now);
      if (after < before) pushes++;
      ways.push(pushes + after);
    }
    const leaps = ways.map((way, picture) => way - (ways[picture - 1] ?? 0));
    for (const leap of leaps) expect(leap).toBeCloseTo(20 / rate, 5);
  }
});
