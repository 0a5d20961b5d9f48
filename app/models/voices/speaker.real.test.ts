/*
 * Drives the speaker against a real model process with generated tone voices, so that loading,
 * speaking and the death of the process really happen. start() lays voices out in a temporary
 * folder, starts a host and wires a speaker to it. Host and speaker log into one list, from which
 * the tests read the number of loads and the process id. The host is kept outside start() so that
 * afterEach can stop it, which means a test must call start() once.
 */
import { mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { voiceModel } from '../../../dev/models/onnx';
import { createModelHost, type ModelHost } from '../hosts/model-host';
import { buildModelHost, writeFiles } from '../testing';
import { langOf, type VoiceCatalogue } from './catalogue';
import { createSpeaker } from './speaker';
import { voiceFiles } from './voice-files';

const script = buildModelHost();
const entry = (id: string, more = {}) => ({ id, bytes: 0, sha256: '', ...more });
const voices: VoiceCatalogue['voices'] = {
  de: entry('de'),
  en: entry('en', { espeak: 'en-us' }),
  fr: entry('fr'),
  ko: entry('ko', { words: '#' }),
  uk: entry('uk'),
  cs: entry('cs'),
};

let host: ModelHost;
afterEach(() => host.stop());

/** Voices of tones, one for each language but Czech. */
function start() {
  const folder = mkdtempSync(path.join(tmpdir(), 'voices-'));
  // Czech stays in the catalogue without a folder, so it fails at loading, while "ja" already
  // fails at the lookup.
  for (const id of Object.keys(voices).filter((name) => name !== 'cs')) {
    const dir = path.join(folder, `vits-piper-${id}`);
    const files = writeFiles(dir, voiceModel());
    renameSync(files['voice.onnx'], path.join(dir, `${id}.onnx`));
  }
  // This makes describe() answer type "text", so Ukrainian is handed letters and never needs
  // espeak-ng.
  writeFileSync(path.join(folder, 'vits-piper-uk/uk.onnx.json'), '{ "phoneme_type": "text" }');
  const lines: string[] = [];
  host = createModelHost({ name: 'voice', script, log: (line) => lines.push(line), isUrgent: true });
  const speaker = createSpeaker({
    logger: { info: (line) => lines.push(String(line)) },
    entryOf(code) {
      const language = langOf(code, { base: '', voices });
      const found = voices[language];
      return found ? [language, found] : null;
    },
    files: voiceFiles(folder, true),
    host,
  });
  return { speaker, lines, folder, loads: () => lines.filter((line) => line.includes('loaded in')).length };
}

it('speaks a text clause by clause, and gives the whole at the end', async () => {
  const { speaker, lines } = start();
  const clauses: number[] = [];
  const { samples, sampleRate } = await speaker.synth('Hello there, my friend, how are you today? Fine.', 'en-GB', {
    onChunk(clause, rate) {
      clauses.push(clause.length);
      expect([rate, clause.some((sample) => sample !== 0)]).toEqual([22_050, true]);
      // A failing listener must not stop the speech: the remaining clauses still arrive and synth
      // still resolves with the whole.
      throw new Error('the player has gone');
    },
  });
  expect(clauses).toHaveLength(3);
  expect(samples).toHaveLength(clauses.reduce((sum, length) => sum + length));
  expect(sampleRate).toBe(22_050);
  expect(lines).toContainEqual(expect.stringMatching(/^local voice: en loaded in \d+ ms$/));
});

it.each([
  ['Hello.', 'ja', 'no voice for ja'],
  ['Hello.', 'cs', 'the voice is not on this computer'],
])('does not say "%s" in "%s"', async (text, code, why) => {
  await expect(start().speaker.synth(text, code)).rejects.toThrow(why);
});

it('loads no voice for a text without words', async () => {
  const { speaker, loads } = start();
  // No pieces come out of the marks, so synth returns before load(); otherwise Czech would be
  // refused as not installed.
  expect(await speaker.synth(' ... ?!', 'cs')).toEqual({ samples: new Float32Array(), sampleRate: 22_050, ms: 0 });
  expect(loads()).toBe(0);
});

it('holds the two voices that spoke last', async () => {
  const { speaker, loads } = start();
  // Both German calls share one load, because load() puts its promise into the map before anything
  // is awaited: three texts, two loads.
  await Promise.all([speaker.synth('Eins.', 'de'), speaker.synth('Zwei.', 'de'), speaker.synth('Three.', 'en')]);
  expect(loads()).toBe(2);
  // German is let go while it still speaks.
  const long = speaker.synth('Ein langer Satz. '.repeat(50), 'de');
  await speaker.synth('Three.', 'en');
  // French is the third voice, and German the one used longest ago, so German leaves the map and
  // is released while its long text is still being spoken.
  await speaker.synth('Quatre.', 'fr');
  expect((await long).samples.length).toBeGreaterThan(100_000);
  expect(loads()).toBe(3);
  await speaker.synth('Cinq.', 'fr');
  await speaker.synth('Six.', 'en');
  expect(loads()).toBe(3);
  // The map held French and English, so German has to be loaded again, as the fourth load.
  await speaker.synth('Sieben.', 'de');
  expect(loads()).toBe(4);
});

it('speaks on after its process has died in the middle of a sentence', async () => {
  const { speaker, lines } = start();
  await speaker.synth('Hello.', 'en');
  const pid = Number(/up \(pid (\d+)/.exec(lines.join())?.[1]);
  const long = speaker.synth('A long sentence without an end. '.repeat(200), 'en', {
    // The kill comes from the first clause, when the speech is surely under way and far from its
    // end.
    onChunk: () => process.kill(pid, 'SIGKILL'),
  });
  await expect(long).rejects.toThrow('the process stopped (SIGKILL)');
  // This works only because the host's exit empties the map of loaded voices; a kept one would
  // belong to the dead process.
  expect((await speaker.synth('Hello.', 'en')).samples.length).toBeGreaterThan(0);
});

it('hands letters to a voice that reads them, also without espeak-ng', async () => {
  const { speaker } = start();
  const phonemes = vi.spyOn(host.speech, 'phonemes');
  await speaker.synth('Abc Def.', 'uk');
  expect(await phonemes.mock.results[0]?.value).toEqual({ sentences: ['abc def.'] });
  // The order counts: "uk" is answered from its reading alone, so espeak() is still null, and only
  // asking for "de" looks for the library.
  expect([speaker.espeakOk('uk'), speaker.espeak()]).toEqual([true, null]);
  expect([speaker.espeakOk('de'), speaker.espeak()]).toEqual([true, true]);
});
