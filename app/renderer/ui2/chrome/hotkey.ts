import { html, nothing, render } from 'lit-html';
import type { Join } from '../u2';
import { isVacant } from './vacant';

declare module '../u2' {
  interface U2 {
    /** The key that starts a dictation right now, as the person's system writes it; empty for none. */
    hotkeyName(): string;
    /** The keys that are held while somebody speaks; empty where none can be held. */
    heldKeysName(): string;
  }
}

/** The key that starts a dictation right now, in the title bar. */
export const joinHotkey: Join<'hotkeyName' | 'heldKeysName'> = (u2) => {
  const { engine, tr, isMac, keyLabel } = u2;
  const { language } = engine;

  function heldKeys(): string {
    const env = engine.environment.lastEnv();
    const isDeaf = env?.session === 'wayland' && !env.globalKeysActive;
    return isDeaf || engine.account.settings().pushToTalk === false ? '' : language.text('pttChip');
  }

  /** The shortcut that really works, else the held keys, else the one that was chosen. */
  function label(): string {
    const { pushToTalk, globalShortcut } = engine.account.settings();
    const env = engine.environment.lastEnv();
    const onWayland = env?.session === 'wayland';
    const holding = heldKeys();
    const active = language.hotkeyLabel(env?.hotkeyActive);
    const key = active || holding || (onWayland ? '' : language.hotkeyLabel(globalShortcut));
    if (!isMac || !key || key === 'fn') return key;
    return `${pushToTalk === false ? '' : 'fn · '}${keyLabel(key)}`;
  }

  function openSettings() {
    u2.show('settings');
    if (isVacant(u2.section('settings'))) return;
    u2.toast(tr('Кнопку записи меняют здесь: «Диктовка → Кнопка»'));
  }

  function draw() {
    const key = label();
    const tip = tr('Нажмите и говорите в любом окне');
    render(
      key
        ? html`<button id="u2-hotkey" class="hot" data-tip=${tip} @click=${openSettings}><span class="kbd">${key}</span></button>`
        : nothing,
      u2.barPlace('hotkey'),
    );
  }

  u2.on('state', draw);
  u2.on('lang', draw);
  engine.environment.onChange(draw);
  return { hotkeyName: label, heldKeysName: heldKeys };
};
