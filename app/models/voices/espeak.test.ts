/*
 * Runs against the system's own espeak-ng, so that library must be there with its English, Russian
 * and German voices.
 */
import { expect, it } from 'vitest';
import { openEspeak } from './espeak';

it('tells how all clauses of a text sound, and nothing but sounds', () => {
  const soundsOf = openEspeak();
  expect(soundsOf('the price — fifty dollars — is fine', 'en-us')).toBe('ðə pɹˈaɪs fˈɪfti dˈɑːlɚz ɪz fˈaɪn');
  // The spoken name switches language, and the notes on that switch must be gone.
  expect(soundsOf('Привет YouTube и', 'ru')).toBe('prʲivʲˈet juː tjˈuːb ˈi');
  // The mark below the c stands by itself.
  expect(soundsOf('ich', 'de')).toBe('ɪc\u0327');
  expect(() => soundsOf('bonjour', 'fr-fr')).toThrow('espeak has no voice fr-fr');
  expect(soundsOf('', 'de')).toBe('');
});
