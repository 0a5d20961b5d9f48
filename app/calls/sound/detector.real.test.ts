import { existsSync } from 'node:fs';
import { afterAll, expect, it } from 'vitest';
import { buildModelHost } from '../../models/testing';
import { makeTalk, RECORDINGS } from '../testing';
import { createDetectors } from './detector';

const script = buildModelHost();
const lines: string[] = [];
const log = (line: string) => lines.push(line);
const detectors = createDetectors({ script, model: 'app/bundled/silero_vad.onnx', log });
afterAll(detectors.stop);

it.skipIf(!existsSync(RECORDINGS))('loses no sound when its process dies', async () => {
  const { sound } = makeTalk([1], 'silence', 0);
  const detector = detectors.create();
  const speech = await detector?.accept(sound.slice(0, 512 * 60));
  expect(speech?.slice(0, 30)).not.toContain(true);
  expect(speech?.slice(40)).not.toContain(false);

  const pid = /up \(pid (\d+)\)/.exec(lines.join())?.[1];
  const answer = detector?.accept(sound.slice(0, 512 * 60));
  process.kill(Number(pid), 'SIGKILL');
  expect(await answer).toEqual(speech);
});

it('fails when it cannot start', async () => {
  const broken = createDetectors({ script: '/nowhere/host.js', model: 'app/bundled/silero_vad.onnx', log });
  await expect(broken.create()?.accept(new Float32Array(512))).rejects.toThrow();
  expect(lines.at(-1)).toMatch(/^calls vad: could not start \(.+\)$/);
});

it('is none without its model', () => {
  expect(createDetectors({ script, model: '/nowhere/model.onnx', log }).create()).toBeNull();
  expect(lines.at(-1)).toBe('calls vad: no model at /nowhere/model.onnx');
});
