/*
 * Draws the page on which the key of a dictation is chosen and tried, and tells other pages which
 * key will work. The trigger holds the chosen value and whether it is listening or held, and asks
 * for a redraw when that changes. The engine's environment tells what the system really lets
 * through: a key held by another program, or a Wayland session. The texts are worked out from both
 * at each drawing, so nothing is stored here that could fall out of step.
 */
import { html, nothing, svg, type TemplateResult } from 'lit-html';
import { ask } from '../../kit/ask';
import type { U2 } from '../u2';
import { withBold } from './phrases';
import type { Step } from './step';
import { createTrigger } from './trigger';
import { bindKeyLine } from './wayland-needs';

const NAMES: Record<string, string> = { Control: 'Ctrl', Command: '⌘', Super: 'Win' };

const HOLD = 'Держите оба Ctrl и говорите — так работает в любом окне.';

const BARS = Array.from({ length: 7 }, () => html`<i></i>`);

export interface KeyStep extends Step {
  /** The key that will start a dictation, as a person reads it; empty for none. */
  working(): string;
  /** How to start one by it, in a sentence. */
  advice(): string | TemplateResult;
}

export function createKeyStep(u2: U2, redraw: () => void): KeyStep {
  const { api, engine, isMac, tr } = u2;
  const { account, activity } = engine;
  const trigger = createTrigger({
    api,
    isMac,
    settings: account.settings,
    // The save is awaited before the environment is asked for, as the answer has to be about the
    // new key and not the one before it.
    async saveSettings(changed) {
      await account.saveSettings(changed);
      // Whether the key is free is known now; the news of it would take seconds.
      engine.environment.setEnvironment(await ask(() => api.getEnvironment()));
    },
    isLookedAt: activity.windowActive,
    changed: redraw,
  });
  // Both listeners are added once, when the step is created, and stay through every enter and
  // leave; creating the step twice would add them twice.
  activity.onChange(trigger.lookChanged);
  window.addEventListener('keyup', trigger.keyUp);

  const isPreset = () => trigger.presets.some(([value]) => value === trigger.value());

  // A preset keeps its own name. Otherwise the Mac has its own labels, and elsewhere the parts are
  // renamed one by one: Control+Super+K reads Ctrl+Win+K, as K isn't in the table and stays.
  function nameOf(value: string): string {
    const preset = trigger.presets.find(([known]) => known === value);
    if (preset) return preset[1];
    if (isMac) return u2.keyLabel(value);
    return value
      .split('+')
      .map((part) => NAMES[part] ?? part)
      .join('+');
  }

  const label = () => nameOf(trigger.value());
  /** Another program may hold the chosen one; then a free one stands in for it. */
  function isTaken(): boolean {
    // A conflict counts only while it is about the key chosen now; news of an earlier choice says
    // nothing of this one.
    const env = engine.environment.lastEnv();
    return env?.hotkeyConflict === true && env.hotkeyWanted === trigger.value();
  }
  /** Only both Control keys and a mouse's buttons are heard over every window there. */
  const isDeaf = () => engine.environment.lastEnv()?.session === 'wayland' && !trigger.value().startsWith('Mouse');
  /** Both Control keys. */
  const hearsControls = () =>
    engine.environment.lastEnv()?.globalKeysActive === true && account.settings().pushToTalk !== false;
  // Under Wayland an ordinary key isn't promised: it is the pair of Control keys or, when they
  // aren't heard, nothing. Elsewhere a taken key gives way to the one that is active, if there is
  // one, and otherwise the chosen key is named.
  function working(): string {
    const active = engine.environment.lastEnv()?.hotkeyActive;
    if (isDeaf()) return hearsControls() ? engine.language.text('pttChip') : '';
    return isTaken() && active ? nameOf(active) : label();
  }
  // Without a key that is heard, the sentence sends the person to the bar at the bottom of the
  // screen.
  const advice = () => {
    if (!isDeaf()) return withBold(tr('Нажмите %1 в любом окне, скажите — и Murvo напишет за вас.'), working());
    return tr(hearsControls() ? HOLD : 'Нажмите на полоску внизу экрана и говорите — Murvo напишет за вас.');
  };

  /** A mouse from above, with the button on its side. */
  const mouse = (isForward: boolean) => html`
    <svg class="mouse" viewBox="0 0 34 48" aria-hidden="true">
      <rect x="6" y="2" width="26" height="44" rx="13" />${svg`<path d="M19 2v15M6 19h26" /><path class="lit" d=${isForward ? 'M3.5 17v6' : 'M3.5 27v6'} />`}
    </svg>`;

  // While a new key is awaited the old one isn't shown. A mouse button gets its picture, with the
  // forward side lit for Mouse5 and the back side for the others.
  function keycap() {
    if (trigger.isListening()) return html`<span class="waits">${tr('Нажмите кнопку…')}</span>`;
    const value = trigger.value();
    return html`${value.startsWith('Mouse') ? mouse(value === 'Mouse5') : nothing}<span>${label()}</span>`;
  }

  // The order is the priority: a refused key comes first, then one that is taken, then what
  // Wayland needs. The taken key isn't reported while the person is listening for another or
  // holding it down. An empty text lets the ordinary line show instead.
  function problem(): string {
    if (trigger.refusal() === 'typing') return engine.language.text('setHotkeyTyping');
    if (trigger.refusal()) return tr('Эта комбинация занята копированием и вставкой — выберите другую');
    const isTried = trigger.isListening() || trigger.isHeld();
    if (isTaken() && !isTried) return tr('Эту кнопку держит другая программа — выберите другую');
    if (!isDeaf() || trigger.isListening()) return '';
    return bindKeyLine(u2);
  }

  // Shown only when there is no problem to tell of. Listening comes before the praise for a new
  // key, and that before the test of the key.
  function line(): string {
    if (trigger.isListening()) return tr('Нажмите клавишу или боковую кнопку мыши — Esc отменит');
    if (trigger.isNew()) return tr('Готово — теперь это %1', label());
    return tr(trigger.isHeld() ? 'Кнопка работает — Murvo её слышит' : 'Нажмите кнопку — проверим, что она работает');
  }

  const chip = (isOn: boolean, text: string, press: () => void, classes = '') =>
    html`<button class="chip ${classes} ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${press}>${text}</button>`;

  return {
    name: 'Кнопка',
    working,
    advice,
    enter: trigger.enter,
    leave: trigger.leave,
    // The repeats of a key held down never reach the trigger, which would take them for new
    // presses; the answer only tells whether it is busy with a key.
    keyDown(event) {
      if (event.repeat) return trigger.isListening() || trigger.isHeld();
      return trigger.keyDown(event);
    },
    view: () => {
      const isListening = trigger.isListening();
      // The last chip bears the name of a key of one's own, but the invitation to choose while a
      // preset is on or a key is awaited.
      const own = !isListening && !isPreset() ? label() : tr('Выбрать свою кнопку');
      return html`
        <h1 tabindex="-1">${tr('Ваша')} <em>${tr('кнопка')}</em></h1>
        <p class="lead">
          ${
            isDeaf() && hearsControls()
              ? tr(HOLD)
              : withBold(tr('Нажмите %1 или выберите свою кнопку — клавишу или боковую кнопку мыши.'), label())
          }
          ${isMac ? tr('Или просто удерживайте fn — Murvo слушает, пока держите.') : nothing}
        </p>
        <div class="keypic ${trigger.isHeld() ? 'is-held' : ''}">
          <i></i><i></i><i></i>
          <div class="keycap ${isListening ? 'is-waiting' : ''}">${keycap()}</div>
        </div>
        <div class="chips">
          ${trigger.presets.map(([value, name]) =>
            chip(!isListening && value === trigger.value(), name, () => trigger.choose(value)),
          )}
          ${chip(isListening || !isPreset(), own, trigger.toggleListening, 'is-own')}
        </div>
        <p class="keytest ${trigger.isHeld() ? 'is-live' : ''} ${problem() ? 'is-err' : ''}" role="status">
          <span class="bars" aria-hidden="true">${BARS}</span>${problem() || line()}
        </p>`;
    },
  };
}
