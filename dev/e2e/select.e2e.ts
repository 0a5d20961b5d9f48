import { build } from 'esbuild';
import { beforeEach, expect } from 'vitest';
import { test } from '../desktop/testing';

const BUTTON = '#languages + .msel-button';

/** A page of its own with two lists drawn by the window's code: a short one and a long one with a filter box. */
async function listsSource(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: ['app/renderer/kit/select.ts'],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'lists',
    target: 'chrome102',
  });
  return `${outputFiles[0]?.text}
    const fill = (id, count) => Array.from({ length: count }, (_, row) => '<option>' + id + ' ' + row + '</option>').join('');
    document.open();
    document.write('<!doctype html><title>Murvo</title><body>');
    document.close();
    document.body.innerHTML = '<link rel="stylesheet" href="kit/select.css"><p>'
      + '<select id="sounds">' + fill('sound', 12) + '</select> <select id="languages">' + fill('language', 142) + '</select>';
    document.querySelector('#sounds').selectedIndex = 3;
    document.querySelector('#languages').selectedIndex = 70;
    globalThis.told = [];
    for (const name of ['change', 'keydown']) document.addEventListener(name, (event) => told.push(event.key ?? event.target.value));
    lists.murvoEnhanceSelects();
    true`;
}

const focus = '(document.activeElement.textContent || document.activeElement.className)';
const isOpen = 'Boolean(document.querySelector(".msel-panel:not([hidden])"))';
let source: string;
beforeEach(async () => {
  source ??= await listsSource();
});

test('walks through a short list by keyboard', async ({ desktop, murvo }) => {
  await murvo.start();
  await murvo.main.evaluate(source);
  await murvo.main.click('#sounds + .msel-button');
  // The button has the same text.
  await murvo.main.until(`document.activeElement.matches('.msel-panel *') && ${focus} === 'sound 3'`);
  await desktop.input.press('Down');
  await desktop.input.press('Return');
  await murvo.main.until(`!${isOpen}`);
  expect(await murvo.main.evaluate('[sounds.value, told.at(-1), document.activeElement.textContent]')).toEqual([
    'sound 4',
    'sound 4',
    'sound 4',
  ]);
});

test('finds a row of a long list, and changes nothing on the way', async ({ desktop, murvo }) => {
  await murvo.start();
  await murvo.main.evaluate(source);
  await murvo.main.click(BUTTON);
  await murvo.main.until(`${focus} === 'msel-search'`);
  await desktop.input.press('Return');
  await murvo.main.until(`!${isOpen}`);
  expect(await murvo.main.evaluate('languages.value')).toBe('language 70');

  await murvo.main.click(BUTTON);
  await murvo.main.until(`${focus} === 'msel-search'`);
  await murvo.main.evaluate('told.length = 0');
  await desktop.input.type('e 14');
  await desktop.input.press('Escape');
  await murvo.main.until(`!${isOpen}`);
  expect(await murvo.main.evaluate('[languages.value, told.includes("Escape"), told.includes("e 14")]')).toEqual([
    'language 70',
    false,
    false,
  ]);

  await murvo.main.click(BUTTON);
  await murvo.main.until(`${focus} === 'msel-search'`);
  await desktop.input.type('e 141');
  await desktop.input.press('Return');
  await murvo.main.until('languages.value === "language 141"');
});
