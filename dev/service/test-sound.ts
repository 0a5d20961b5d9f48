import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

const SPEECH = '/usr/share/pocketsphinx/test/data/goforward.raw';

/** True, with a word on why, when this computer cannot make and hear the test's speech. */
export function cannotHear(): boolean {
  const ready =
    existsSync(SPEECH) &&
    ['ffmpeg', 'pocketsphinx_continuous'].every((tool) => spawnSync('sh', ['-c', `command -v ${tool}`]).status === 0);
  if (!ready) console.warn('Skipped: hearing needs ffmpeg, pocketsphinx and pocketsphinx-testdata.');
  return !ready;
}

/** A person saying "go forward ten meters", as the program's own recorder would store it. */
export function goForward(): Buffer {
  const input = ['-f', 's16le', '-ar', '16000', '-ac', '1', '-i', SPEECH];
  const { stdout, stderr } = spawnSync('ffmpeg', ['-v', 'error', ...input, '-c:a', 'libopus', '-f', 'webm', '-']);
  if (stdout.length === 0) throw new Error(stderr.toString());
  return stdout;
}
