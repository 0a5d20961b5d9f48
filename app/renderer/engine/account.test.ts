import { expect, it } from 'vitest';
import type { AccountState, StateSnapshot } from '../../shared/account';
import { createAccount } from './account';
import { createPanels, type Panel } from './panels';

const snapshot = (state: AccountState, welcomed = true) => ({ state, settings: { welcomed } }) as StateSnapshot;

function newWindow() {
  const panels = createPanels(() => {});
  const account = createAccount({
    choices: { restore: () => {} },
    panels,
    showPanel: panels.showPanel,
    setStyle: () => {},
    saveSettings: async () => {},
  });
  return { panels, account };
}

it.each<[string, StateSnapshot, Panel, Panel]>([
  ['a first launch, whatever else is wrong', snapshot('unreachable', false), 'dictate', 'welcome'],
  ['no connection', snapshot('unreachable'), 'notes', 'offline'],
  ['nobody signed in', snapshot('auth'), 'offline', 'auth'],
  ['nobody signed in, and no connection', { ...snapshot('unreachable'), email: null }, 'auth', 'auth'],
  ['signed in, on a panel of the app', snapshot('main'), 'history', 'history'],
  ['signed in, on the sign-in', snapshot('main'), 'auth', 'dictate'],
])('shows the right panel: %s', (_case, state, before, after) => {
  const { panels, account } = newWindow();
  panels.showPanel(before);
  account.applyState(state);
  expect(panels.currentTab()).toBe(after);
});

it.each<[string, StateSnapshot, Panel]>([
  ['the first launch', snapshot('main', false), 'welcome'],
  ['the sign-in', snapshot('auth'), 'auth'],
  ['an outage', snapshot('unreachable'), 'history'],
])('opens a section that the tray asks for, but not past %s', (_case, state, after) => {
  const { panels, account } = newWindow();
  account.applyState(state);
  account.openTab('history');
  expect(panels.currentTab()).toBe(after);
});

it('goes to the dictation when the service is back, unless somebody is busy where they are', () => {
  const { panels, account } = newWindow();
  let isBusy = true;
  panels.busyWhile('notes', () => isBusy);
  const afterOutage = (panel: Panel) => {
    panels.showPanel(panel);
    for (const state of ['unreachable', 'unreachable', 'main'] as const) account.applyState(snapshot(state));
    return panels.currentTab();
  };
  expect(afterOutage('notes')).toBe('notes');
  expect(afterOutage('words')).toBe('dictate');
  isBusy = false;
  expect(afterOutage('notes')).toBe('dictate');
});

it('leaves no panel that fails to save, and stays on none that fails to load', () => {
  const failures: string[] = [];
  const panels = createPanels((where) => failures.push(where));
  const broken = () => {
    throw new Error('no');
  };
  panels.whenLeaving(broken);
  panels.whenEntering(broken);
  panels.showPanel('stats');
  expect(panels.currentTab()).toBe('stats');
  expect(panels.cameFrom()).toBe('dictate');
  expect(failures).toEqual(['showPanel:leave:dictate', 'showPanel:enter:stats']);
});
