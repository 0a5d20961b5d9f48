import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createBackground } from './background';
import { createTexts, textsIn } from './i18n';
import { createLogger } from './logger';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'murvo-log-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function consoles() {
  const out = new PassThrough({ encoding: 'utf8' });
  const err = new PassThrough({ encoding: 'utf8' });
  return { out, err };
}

it('writes each line to its stream and to the file', () => {
  const streams = consoles();
  const logger = createLogger(streams);
  logger.info('early');
  logger.init(folder);
  logger.warn(5);
  logger.error('two\nlines');
  expect(streams.out.read()).toMatch(/ \[INFO\] early\n.* \[WARN\] 5\n$/);
  expect(streams.err.read()).toMatch(/ \[ERROR\] two\nlines\n$/);
  expect(readFileSync(path.join(folder, 'murvo.log'), 'utf8')).toMatch(
    /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[WARN\] 5\n\S+ \[ERROR\] two\nlines\n$/,
  );
});

it('survives a terminal that has gone and a folder that cannot be written', () => {
  const streams = consoles();
  const logger = createLogger(streams);
  logger.init(path.join(folder, 'missing'));
  streams.out.emit('error', Object.assign(new Error('write EPIPE'), { code: 'EPIPE' }));
  streams.out.destroy();
  logger.info('nobody reads this');
  logger.error('still here');
  expect(streams.err.read()).toContain('still here');
});

it.each([
  [1_048_576, 1_048_576],
  [1_048_577, 0],
])('finds a log of %i bytes and keeps %i', (before, after) => {
  const file = path.join(folder, 'murvo.log');
  writeFileSync(file, Buffer.alloc(before));
  createLogger(consoles()).init(folder);
  expect(statSync(file).size).toBe(after);
});

it('looks texts up in the chosen language, then in English', () => {
  let language: string | undefined = 'ru';
  const table = { en: { open: 'Open', quit: 'Quit' }, ru: { open: 'Открыть', quit: '' } };
  const texts = createTexts(() => language, table);
  expect(['open', 'quit', 'nowhere'].map(texts.t)).toEqual(['Открыть', 'Quit', 'nowhere']);
  language = undefined;
  expect(texts.t('open')).toBe('Open');
  language = 'xx';
  expect(texts.t('open')).toBe('Open');
});

it('speaks English in place of a language whose file is damaged, and logs it once', () => {
  writeFileSync(path.join(folder, 'en.json'), '{"open":"Open"}');
  writeFileSync(path.join(folder, 'de.json'), '{"open":"Öff');
  const warn = vi.fn();
  const texts = createTexts(() => 'de', textsIn(folder, { warn }));
  expect([texts.t('open'), texts.t('open'), warn.mock.calls.length]).toEqual(['Open', 'Open', 1]);
});

it('logs the failure of work that nobody awaits', async () => {
  const lines: unknown[] = [];
  const background = createBackground({ warn: (line) => lines.push(line) });
  background('sending failed', () => Promise.reject(new Error('no line')));
  background('asking failed', () => {
    throw new Error('at once');
  });
  await new Promise((next) => setImmediate(next));
  expect(lines.sort()).toEqual(['asking failed: at once', 'sending failed: no line']);
});
