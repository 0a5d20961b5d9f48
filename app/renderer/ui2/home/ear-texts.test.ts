import { expect, it } from 'vitest';
import { downloadError, downloadLine, hardwareLine } from './ear-texts';

const tr = (phrase: string, ...values: unknown[]) => phrase.replace(/%(\d)/g, (_, digit) => String(values[digit - 1]));

it.each([
  [{ done: 0, total: 1e9 }, '0 соединяюсь…'],
  [{ done: 1.3e9, total: 3.1e9, rate: 3.2e6 }, '41 3.2 МБ/с · 9 мин'],
  [{ done: 0, total: 7190e6, rate: 1e6 }, '0 1.0 МБ/с · 2 ч 0 м'],
  [{ done: 0, total: 3599e6, rate: 1e6 }, '0 1.0 МБ/с · 1 ч 0 м'],
  [{ done: 690e6, total: 700e6, rate: 120e6 }, '98 120 МБ/с · меньше минуты'],
])('tells how far a download is: %j', (progress, line) => {
  const { percent, pace } = downloadLine(progress, 'en', tr);
  expect(`${percent} ${pace}`).toBe(line);
});

it.each([
  ['ENOSPC: no space left on device, write', 'На диске не хватает места'],
  ['tar: en.onnx: Cannot write: No space left on device', 'На диске не хватает места'],
  ['the archive is not the one expected (checksum)', 'Модель пришла повреждённой'],
  ['fetch failed (6 tries)', undefined],
])('says of "%s" what the person can do something about', (error, told) => {
  expect(downloadError(error)).toBe(told);
});

it('advises by the memory of the graphics card', () => {
  const computer = { cpu: 'Ryzen 7', ramGb: 32 };
  expect(hardwareLine({ ...computer, gpu: { name: 'RTX 4070', gb: 12 } }, tr)).toBe(
    'Ваш компьютер потянет любую — Ryzen 7 · 32 ГБ памяти · RTX 4070 · 12 ГБ',
  );
  expect(hardwareLine({ ...computer, gpu: { name: 'M1 GPU', gb: 5, unified: true } }, tr)).toBe(
    'Этому компьютеру подходят «Быстрая» и «Точная» — Ryzen 7 · 32 ГБ памяти',
  );
  expect(hardwareLine(computer, tr)).toMatch(/^Этому компьютеру подходит «Быстрая»/);
});
