import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import type { Settings } from '../../app/shared/settings';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

test.override({ settings: { welcomed: true, uiLanguage: 'en', theme: 'dark' } });

test('changes every kind of setting by the keyboard alone, and each holds at once', async ({ desktop, murvo }) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp();
  const stored = (): Settings => JSON.parse(readFileSync(path.join(murvo.data, 'settings.json'), 'utf8'));
  const storedAs = (wanted: Partial<Settings>) =>
    until(`the settings ${JSON.stringify(wanted)}`, () =>
      Object.entries(wanted).every(([key, value]) => String(stored()[key as keyof Settings]) === String(value)),
    );
  const press = async (...keys: string[]) => {
    for (const key of keys) await input.press(key);
  };
  const focus = (selector: string) =>
    main.evaluate(`document.querySelector(${JSON.stringify(selector)}).focus()`) as Promise<unknown>;
  const reads = (selector: string, text: string) =>
    main.until(`document.querySelector(${JSON.stringify(selector)})?.textContent.includes(${JSON.stringify(text)})`);

  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await focus('[data-s=settings]');
  await press('Return');
  await reads('#u2-settings h1', 'Settings');

  await focus('#set-key');
  await press('Return');
  await reads('#set-key', 'Press a key');
  await input.press('ctrl', 'alt', 'k');
  await storedAs({ globalShortcut: 'Control+Alt+K' });
  await reads('#set-key', 'Control+Alt+K');
  await reads('#u2-hotkey', 'Control+Alt+K');
  // Whoever goes on to something else is not held by the capture.
  await press('Return');
  await reads('#set-key', 'Press a key');
  await focus('#set-hold [data-value=press]');
  await reads('#set-key', 'Edit');
  await press('Return');
  await storedAs({ pushToTalk: false });

  await focus('#set-showOverlay');
  await press('space');
  await storedAs({ showOverlay: false });
  expect(await main.evaluate('document.querySelector("#set-pillAlways")')).toBeNull();
  await focus('#set-theme [data-value=light]');
  await press('Return');
  await main.until('document.documentElement.dataset.theme === "light"');

  await focus('#set-favourites');
  await press('Return');
  await main.until('document.activeElement.matches("#u2-favs input")');
  await input.type('deu');
  await main.until('document.querySelectorAll("#u2-favs .opt").length === 1');
  await press('Tab', 'Return', 'Escape');
  await storedAs({ favoriteLanguages: ['de'] });
  await main.until('document.activeElement.id === "set-favourites"');

  await focus('#set-language');
  await press('Return', 'Down', 'Return');
  await reads('#u2-settings h1', 'Настройки');
  await main.until('document.activeElement.id === "set-language"');
  await storedAs({ uiLanguage: 'ru' });
});
