import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { PendingStore } from './pending';

const DAY = 24 * 3_600_000;
const recording = Buffer.from('opus');
let folder: string;
let now: number;
let store: PendingStore;

beforeEach(() => {
  folder = path.join(mkdtempSync(path.join(tmpdir(), 'murvo-pending-')), 'pending');
  now = 10 * DAY;
  store = new PendingStore(folder, () => now, 12);
});

const keep = (recordedAt?: number) => store.keep(recording, { opts: { tone: 'warm' }, recordedAt }) ?? '';
const mode = (name: string) => (statSync(path.join(folder, name)).mode & 0o777).toString(8);

it('keeps a recording with its choices, for this person alone', () => {
  const id = keep(now - 5);
  store.bump(id);
  expect(readFileSync(path.join(folder, `${id}.json`), 'utf8')).toBe(
    `{"opts":{"tone":"warm"},"recordedAt":${now - 5},"attempts":1,"lastTriedAt":${now}}`,
  );
  expect([mode('.'), mode(`${id}.json`), mode(`${id}.webm`)]).toEqual(['700', '600', '600']);
  expect(store.read(id)).toEqual(recording);
  store.forget(id);
  expect(readdirSync(folder)).toEqual([]);
});

it('lists the oldest first, and nothing that is only half there', () => {
  const [second, first, half, broken] = [keep(now - 1), keep(now - 2), keep(now - 3), keep(now - 4)];
  rmSync(path.join(folder, `${half}.webm`));
  writeFileSync(path.join(folder, `${broken}.json`), '{"opts":');
  expect(store.list().map(({ id }) => id)).toEqual([first, second]);
});

it('drops what is older than a week, and all but the newest', () => {
  const ids = Array.from({ length: 13 }, (_, index) => keep(now - 100 + index));
  expect(store.list().map(({ id }) => id)).toEqual(ids.slice(1));
  // The sixth is a week old to the millisecond.
  now += 7 * DAY - 94;
  expect(store.prune()).toEqual(ids.slice(1, 6));
});

it('does without a disk', () => {
  writeFileSync(folder, 'a file in the way');
  expect(store.keep(recording, {})).toBeNull();
  expect(store.list()).toEqual([]);
});
