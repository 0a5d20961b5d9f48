import { describe, expect, it } from 'vitest';
import { MURVO_SPEAK, MURVO_WRITE, spokenCode, writtenCode } from './languages';

const codes = (rows: readonly (readonly [string, ...unknown[]])[]) => rows.map(([code]) => code);

describe('language lists', () => {
  it('offer the same 141 languages for speaking and for writing, each with a name and a flag', () => {
    for (const list of [MURVO_SPEAK, MURVO_WRITE]) {
      expect(new Set(codes(list)).size).toBe(142);
      expect(list[0]).toHaveLength(3);
      expect(list.slice(1).filter(([, english, native, flag]) => !english || !native || !flag)).toEqual([]);
    }
    expect(codes(MURVO_WRITE).slice(1).map(spokenCode)).toEqual(codes(MURVO_SPEAK).slice(1));
  });

  it('call Armenian "hye" only as a written language', () => {
    expect(codes(MURVO_SPEAK)).not.toContain('hye');
    expect(codes(MURVO_WRITE)).not.toContain('hy');
    expect([writtenCode('hy'), spokenCode('hye'), writtenCode('de')]).toEqual(['hye', 'hy', 'de']);
  });
});
