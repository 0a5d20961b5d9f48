import { describe, expect, it } from 'vitest';
import { callsOff } from '../calls/off-testing';
import { startPill } from './testing';
import { hudMacKeys, macKeyLabel } from './texts';

describe('what the pill is told', () => {
  it('is everything it shows, in the language and the colours of the person', () => {
    const pill = startPill();
    Object.assign(pill.world.settings, { uiLanguage: 'ru', theme: 'system', globalShortcut: 'Mouse4' });
    pill.world.dark = false;
    pill.sendHud('error', { error: 'Нет связи', kept: true });
    expect(pill.shown()).toMatchObject({
      ...{ state: 'error', error: 'Нет связи', kept: true, muted: false },
      ...{ theme: 'light', hotkey: 'Mouse4', lang: 'ru' },
      strings: { retry: 'Повторить', agent: { thinking: 'Думаю…' } },
    });
    expect(pill.shown()).not.toHaveProperty('keyLabel');
  });

  it('names the shortcut that works now, the person’s own when none does', () => {
    const pill = startPill();
    for (const inForce of ['Control+Alt+Space', null]) {
      pill.world.shortcutInForce = inForce;
      pill.followShortcut();
      expect(pill.shown()?.hotkey).toBe(inForce ?? 'Control+Space');
    }
    const told = pill.messages().length;
    pill.followShortcut();
    expect(pill.messages()).toHaveLength(told);
  });

  it.each([
    [undefined, true, 'dark'],
    [undefined, false, 'dark'],
    ['light', true, 'light'],
    ['system', true, 'dark'],
  ])('has the theme "%s" on a desktop that is dark (%s) as %s', (theme, dark, shown) => {
    const pill = startPill();
    pill.world.settings.theme = theme;
    pill.world.dark = dark;
    pill.sendHud('recording');
    expect(pill.shown()?.theme).toBe(shown);
  });
});

describe('the pill at rest', () => {
  const call = { ...callsOff, callsOnScreen: () => true };

  function withCard(phase: string, behind: { phase: string } | null = null) {
    let card: { phase: string } | null = null;
    const act = () => {
      card = behind;
      return { ok: true as const };
    };
    const pill = startPill({ agents: { card: () => card, act }, calls: call });
    card = { phase };
    return { ...pill, card: () => card };
  }

  it('shows an agent’s card, else a call’s subtitles', () => {
    const answered = withCard('answered');
    answered.sendHud('idle');
    expect(answered.shown()?.state).toBe('agent');
    expect(answered.shown()).not.toHaveProperty('calls');

    const listening = withCard('listening');
    listening.sendHud('idle');
    expect(listening.shown()).toMatchObject({ state: 'calls', calls: { from: 'auto' } });
    expect(listening.hudLastState()).toBe('calls');

    const covering = withCard('listening', { phase: 'answered' });
    covering.sendHud('idle');
    expect(covering.shown()?.state).toBe('agent');
  });

  it('leaves a card that listens alone while somebody speaks', () => {
    const pill = withCard('listening');
    pill.world.recording = true;
    pill.sendHud('idle');
    expect(pill.card()).not.toBeNull();
  });
});

describe('the keys on a Mac', () => {
  it.each([
    ['Control+Shift+Space', '⌃⇧Space'],
    ['CommandOrControl+Alt+K', '⌥⌘K'],
    ['Ctrl+Control+A', '⌃A'],
    ['', ''],
  ])('%s is %s', (accelerator, label) => expect(macKeyLabel(accelerator)).toBe(label));

  it.each([
    [{ globalShortcut: 'F9', pushToTalk: true, pushToTalkRuns: true }, 'fn'],
    [{ globalShortcut: 'F9', pushToTalk: false, pushToTalkRuns: true }, 'F9'],
    [{ globalShortcut: 'mouse5', pushToTalk: true, pushToTalkRuns: false }, ''],
  ])('%j is shown as "%s"', (keys, keyLabel) => expect(hudMacKeys(keys)).toEqual({ keyLabel, pasteKey: '⌘V' }));
});
