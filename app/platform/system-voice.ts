import { run } from './run';

/** Enough for the longest answer; the voice is many times faster than speech. */
const TIMEOUT_MS = 20_000;

/** Speaks a text into a sound file with the system's own voice. False: there is none, or none for this language. */
export async function speakToFile(text: string, language: string | null, file: string): Promise<boolean> {
  const voice = language && /^[a-z]{2,3}(-[a-z0-9]+)*$/i.test(language) ? ['-v', language.toLowerCase()] : [];
  const spoken = await run('espeak-ng', [...voice, '-w', file, '--stdin'], { input: text, timeoutMs: TIMEOUT_MS });
  return spoken.ok;
}
