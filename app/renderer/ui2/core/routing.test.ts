import { beforeEach, expect, it } from 'vitest';
import type { StateSnapshot } from '../../../shared/account';
import type { Panel } from '../../engine/panels';
import { createAnnouncer } from '../../kit/announcer';
import { createBus, type Events } from '../events';
import type { U2 } from '../u2';
import { entryOf, joinRouting } from './routing';

let state: StateSnapshot['state'];
let tab: Panel;
let told: unknown[][];
let asked: Panel[];
let isBroken: boolean;
let u2: U2;

beforeEach(() => {
  state = 'main';
  tab = 'dictate';
  told = [];
  asked = [];
  isBroken = false;
  const shown = createAnnouncer<[panel: Panel]>('panel');
  const engine = {
    panels: { currentTab: () => tab },
    account: { state: () => ({ state }) },
    showPanel(panel: Panel) {
      if (isBroken) throw new Error('broken');
      asked.push(panel);
      tab = panel;
      shown.tell(panel);
    },
    onPanel: shown.hear,
  };
  u2 = { engine, ...createBus() } as unknown as U2;
  for (const event of ['screen', 'ob', 'obPanel', 'offline', 'active'] satisfies (keyof Events)[]) {
    u2.on(event, (...args: unknown[]) => told.push([event, ...args]));
  }
  Object.assign(u2, joinRouting(u2));
  u2.announce();
  told = [];
});

it('asks the engine for the panel behind a screen, and only when it shows another one', () => {
  u2.show('support');
  u2.show('support');
  expect(asked).toEqual(['support']);
  expect(told).toEqual([
    ['screen', 'support'],
    ['screen', 'support'],
  ]);
  expect(entryOf(u2.screen())).toBe('settings');
});

it('follows the panels that the engine opens by itself', () => {
  u2.engine.showPanel('history');
  expect(u2.screen()).toBe('journal');
  expect(asked).toEqual(['history']);
});

it('hands the window to the first launch and takes it back, with the screen it had', () => {
  u2.show('notes');
  told = [];
  u2.show('auth');
  expect([u2.isOb(), u2.screen()]).toEqual([true, 'notes']);
  u2.engine.showPanel('dictate');
  expect(told).toEqual([['ob', true], ['obPanel', 'auth'], ['ob', false], ['active'], ['screen', 'home']]);
});

it('shows its screen again when the first launch ends without a connection', () => {
  u2.show('notes');
  u2.show('auth');
  told = [];
  u2.engine.showPanel('offline');
  expect(told.at(-1)).toEqual(['screen', 'notes']);
});

it('says that the service is away for as long as it is, wherever the person goes', () => {
  state = 'unreachable';
  u2.engine.showPanel('offline');
  u2.show('words');
  u2.emit('state');
  expect(told).toEqual([
    ['offline', true],
    ['screen', 'words'],
  ]);
  state = 'main';
  u2.emit('state');
  expect(told.at(-1)).toEqual(['offline', false]);
});

it('leaves a screen alone that the engine comes back to after an outage', () => {
  u2.show('notes');
  u2.engine.showPanel('offline');
  told = [];
  u2.engine.showPanel('notes');
  expect(told).toEqual([['offline', false]]);
});

it('follows the engine again after a switch that failed', () => {
  isBroken = true;
  expect(() => u2.show('stats')).toThrow('broken');
  isBroken = false;
  u2.engine.showPanel('notes');
  expect(u2.screen()).toBe('notes');
});
