import { describe, expect, it } from 'vitest';
import { createCallNames, normalize } from './call-name';
import { MURVO_FORMS, SKIP_WORDS } from './call-name-forms';

const EXTRAS = new Map([
  ['7', 'Max Power'],
  ['3', 'Zoë'],
  ['1', '—'],
]);

describe('a dictation', () => {
  it.each([
    ['Murvo', 'murvo', ''],
    ['Murvo, what time is it? ', 'murvo', 'What time is it?'],
    ['Hey, Murvo. Open mail', 'murvo', 'Open mail'],
    ['hey — ok … Murvo call home', 'murvo', 'Call home'],
    ['Mur vo, call home', 'murvo', 'Call home'],
    ["Murvo's mail", 'murvo', 'Mail'],
    ['Murvo-ին ասա', 'murvo', 'Ասա'],
    ['-Murvo go', 'murvo', 'Go'],
    ['MÚRVO go', 'murvo', 'Go'],
    ['Ｍｕｒｖｏ　go', 'murvo', 'Go'],
    ['Привет, Мурво! запиши', 'murvo', 'Запиши'],
    ['Բարև, Մուրվո, գրիր', 'murvo', 'Գրիր'],
    ['Murvo, $5 to Anna', 'murvo', '$5 to Anna'],
    ['Murvo ßo', 'murvo', 'SSo'],
    ['Murvo 😀 hi', 'murvo', '😀 hi'],
    ['Murvo\u0085\u001cgo\u001f', 'murvo', 'Go'],
    ['Max Power, read my mail', '7', 'Read my mail'],
    ['hey zoe', '3', ''],
  ])('%s → %s: %s', (text, key, request) => {
    expect(createCallNames().addressed(text, EXTRAS)).toEqual({ key, request, lone: request === '' });
  });

  it.each([
    '',
    ' … ',
    'hey',
    'hey hey hey Murvo',
    'so Murvo, call home',
    'Max, read my mail',
    'Max',
    'Murvo\u200bgo',
    'Murvo\ufeffgo',
    "'Murvo's mail",
  ])('%j is for nobody', (text) => {
    expect(createCallNames().addressed(text, EXTRAS)).toBeNull();
  });
});

it('the shipped words are in the form in which words are compared', () => {
  for (const list of [MURVO_FORMS, SKIP_WORDS]) expect(list).toEqual([...new Set(list.map(normalize))].sort());
});

it.each([
  ['Mur Vo', true],
  ['Murvo the Second', true],
  ['Max', false],
  ['!', false],
])('the call name %s would be heard as Murvo: %s', (name, expected) => {
  expect(createCallNames().isMurvo(name)).toBe(expected);
});

it('the service’s lists hold until others come or the account goes', () => {
  const { addressed, setServed, resetServed } = createCallNames();
  const isKnown = (text: string) => addressed(text) !== null;
  expect(setServed({ murvo: ['', 'robo', 5], skip: [], max_skip: 1.5 })).toBe(true);
  for (const wrong of [null, { murvo: [], skip: [] }, { murvo: ['', 1], skip: [] }, { murvo: ['x'] }]) {
    expect(setServed(wrong)).toBe(false);
  }
  expect(['Robo go', 'hey Robo go', 'Murvo go'].map(isKnown)).toEqual([true, false, false]);
  setServed({ murvo: ['robo'], skip: ['hey'], max_skip: -1 });
  expect(['hey hey Robo', 'hey hey hey Robo'].map(isKnown)).toEqual([true, false]);
  resetServed();
  expect(['Robo go', 'Murvo go'].map(isKnown)).toEqual([false, true]);
});
