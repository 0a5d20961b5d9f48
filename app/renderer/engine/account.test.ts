import { expect, it } from 'vitest';
import type { AccountState, StateSnapshot } from '../../shared/account';
import { createAccount } from './account';
import { createPanels, type Panel } from './panels';

const snapshot = (state: AccountState, welcomed = true) => ({ state, settings: { welcomed } }) as StateSnapshot;

it.each<[string, StateSnapshot, Panel, Panel]>([
  ['a first launch, whatever else is wrong', snapshot('unreachable', false), 'dictate', 'welcome'],
  ['no connection', snapshot('unreachable'), 'notes', 'offline'],
  ['nobody signed in', snapshot('auth'), 'offline', 'auth'],
  ['signed in, on a panel of the app', snapshot('main'), 'history', 'history'],
  ['signed in, on the sign-in', snapshot('main'), 'auth', 'dictate'],
])('shows the right panel: %s', (_case, state, before, after) => {
  const panels = createPanels(() => {});
  panels.showPanel(before);
  const account = createAccount({
    choices: { restore: () => {} },
    currentTab: panels.currentTab,
    showPanel: panels.showPanel,
    setStyle: () => {},
    saveSettings: async () => {},
  });
  account.applyState(state);
  expect(panels.currentTab()).toBe(after);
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
