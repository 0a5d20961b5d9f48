import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { soundAddress } from '../shared/sound-address';
import { createSoundFiles } from './local-files';

const folder = mkdtempSync(path.join(os.tmpdir(), 'murvo-sounds-'));
afterAll(() => rmSync(folder, { recursive: true }));

const voice = path.join(folder, 'Téléchargements/Murvo');
mkdirSync(voice, { recursive: true });
writeFileSync(path.join(voice, 'a #1?.mp3'), '0123456789');
writeFileSync(path.join(voice, 'notes.txt'), 'private');
writeFileSync(path.join(folder, 'secret.mp3'), 'private');
symlinkSync(path.join(folder, 'secret.mp3'), path.join(voice, 'link.mp3'));

async function ask(url: string, range?: string) {
  const answer = createSoundFiles([path.join(folder, 'missing'), voice]);
  const headers: Record<string, string> = range === undefined ? {} : { range };
  const {
    status,
    headers: sent,
    body,
  } = await answer({ url, method: 'GET', headers, signal: new AbortController().signal });
  const pieces: Uint8Array[] = [];
  if (body && !(body instanceof Uint8Array)) for await (const piece of body) pieces.push(piece);
  return [status, sent?.['content-range'], Buffer.concat(pieces).toString()];
}

it.each([
  [undefined, 200, undefined, '0123456789'],
  ['bytes=0-', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=3-5', 206, 'bytes 3-5/10', '345'],
  ['bytes=8-99', 206, 'bytes 8-9/10', '89'],
  ['bytes=-2', 206, 'bytes 8-9/10', '89'],
  ['bytes=10-', 416, undefined, ''],
])('gives of a sound file what %s asks for', async (range, ...expected) => {
  expect(await ask(soundAddress(path.join(voice, 'a #1?.mp3')), range)).toEqual(expected);
});

it.each(['notes.txt', 'none.mp3', '../../secret.mp3', '%2e%2e/%2e%2e/secret.mp3', 'link.mp3', '%'])(
  'gives nothing for %s',
  async (name) => {
    expect(await ask(`murvo-file://sound${encodeURI(voice)}/${name}`)).toEqual([404, undefined, '']);
  },
);
