/*
 * Draws the page that checks the microphone and, beside it, the cards for pasting and for Wayland.
 * The check owns the microphone and its state, the ribbon its picture, and this step joins them:
 * each picture of the ribbon feeds the check, and each change of the check redraws the page and
 * kicks the ribbon. So the check moves on only while the ribbon is drawn, which needs the page to
 * be on and the window on screen. Leaving the page or putting the window away stops the check.
 */
import { html, nothing } from 'lit-html';
import { ask } from '../../kit/ask';
import { murvoEnhanceSelects, murvoRefreshSelect } from '../../kit/select';
import type { U2 } from '../u2';
import { type CheckState, createMicrophoneCheck, newMeter } from './microphone-check';
import { createMicrophoneRibbon } from './microphone-ribbon';
import { createPastingCard } from './pasting-card';
import type { Step } from './step';
import { createWaylandNeeds } from './wayland-needs';

const STATES: Record<CheckState, string> = {
  idle: 'Ждёт',
  listen: 'Слушаю',
  ok: 'Слышу вас',
  quiet: 'Тихо',
  missing: 'Нет микрофона',
  blocked: 'Закрыт',
};
const NOTES = {
  linux: 'На Linux Murvo не нужны разрешения — только рабочий микрофон',
  win32: 'Если Windows закрыла микрофон: Параметры → Конфиденциальность → Микрофон',
  darwin:
    'Разрешение можно забрать в любой момент: Системные настройки → Конфиденциальность и безопасность → Универсальный доступ',
};
const BLOCKED = {
  linux: 'Доступ к микрофону закрыт. Разрешите его и нажмите ещё раз.',
  win32: 'Windows закрыла микрофон: Параметры → Конфиденциальность → Микрофон.',
  darwin:
    'macOS закрыла микрофон: Системные настройки → Конфиденциальность и безопасность → Микрофон. Включите Murvo и нажмите ещё раз.',
};

export interface MicrophoneStep extends Step {
  /** The phrase that the summary ticks off; empty without a check that was passed. */
  summary(): string;
}

export function createMicrophoneStep(u2: U2, redraw: () => void): MicrophoneStep {
  const { api, engine, tr, ic, isMac, obRoot } = u2;
  const { microphones, account, activity } = engine;
  // Whatever is neither a Mac nor Windows gets the texts for Linux, so the lookups by platform
  // find an entry.
  const platform = isMac || api.platform === 'win32' ? (api.platform as 'darwin' | 'win32') : 'linux';
  const pasting = createPastingCard(u2, redraw);
  const wayland = createWaylandNeeds(u2, redraw);
  let isOn = false;

  const check = createMicrophoneCheck({
    devices: navigator.mediaDevices,
    preferredMicId: microphones.chosen,
    newMeter,
    // Browsers withhold the names of devices until access is given, so the list is read again once
    // a microphone is open.
    opened: () => void microphones.refreshMicList(),
    changed() {
      // Read before the redraw, which may change the button and where the focus is.
      const isAtButton = document.activeElement?.matches('.miccard .foot .btn');
      redraw();
      // The ribbon is declared further down. That holds because the check reports no change while
      // it is being created.
      ribbon.kick();
      // So that the next Enter goes on, and doesn't check again.
      if (isAtButton && check.state() === 'ok') obRoot.querySelector<HTMLElement>('.ob-next:not([disabled])')?.focus();
    },
  });
  // The press ends when the microphone is open or has failed, so the state read next is the
  // outcome. A press that ends a check gives ok or quiet and never gets to the call.
  async function press() {
    await check.press();
    if (check.state() === 'missing') ask(api.micMissed);
  }
  const ribbon = createMicrophoneRibbon({
    clock: u2.clock,
    canvas: () => obRoot.querySelector<HTMLCanvasElement>('.miccard canvas'),
    isShown: () => isOn && activity.windowOnScreen(),
    isListening: () => check.state() === 'listen',
    // The check hears first, then its level is read. If this very picture ends the check, the
    // meter is closed and the level is 0.
    listen(now, seconds) {
      check.hear(now, seconds);
      return check.level();
    },
  });
  // Nobody speaks to a window that was put away, and the microphone must not stay open behind it.
  activity.onScreenChange((onScreen) => (onScreen ? ribbon.kick() : check.stop()));

  const select = () => obRoot.querySelector<HTMLSelectElement>('.miccard select');
  // The select is refreshed after the redraw, since it is the redraw that puts the new options in
  // place.
  function redrawList() {
    redraw();
    murvoRefreshSelect(select());
  }
  microphones.onChange(redrawList);
  u2.on('lang', redrawList);

  function choose({ target }: Event) {
    // Drops a check that is running or opening, because its result would be told of the microphone
    // chosen before. A check passed earlier still counts for going on.
    check.startOver();
    account.saveSettings({ preferredMicId: (target as HTMLSelectElement).value });
  }

  // The default row is the one with an empty id, and its label is replaced by a translated phrase.
  const deviceName = ({ id, label }: { id: string; label: string }) => (id ? label : tr('Микрофон по умолчанию'));

  function result(): string {
    const state = check.state();
    if (state === 'quiet') return tr('Не слышно голоса. Говорите ближе или выберите другой микрофон.');
    if (state === 'missing') return tr('Микрофон не найден. Подключите его и нажмите ещё раз.');
    if (state === 'blocked') return tr(BLOCKED[platform]);
    if (state !== 'ok') return '';
    // The default microphone has an empty id and is never matched, so its line has no name. With a
    // device called USB Mic the phrase is followed by a dot and USB Mic.
    const device = microphones.rows().find(({ id }) => id && id === microphones.chosen());
    return [tr('Проверено на этом компьютере'), device?.label].filter(Boolean).join(' · ');
  }

  // The one button serves the whole check: it starts it, ends it early while listening, and
  // repeats it after any result. Once the check is ok it gives up being the main button.
  function button() {
    const state = check.state();
    const phrase = state === 'listen' ? 'Готово' : state === 'idle' ? 'Проверить микрофон' : 'Ещё раз';
    const classes = `${state === 'ok' ? '' : 'is-main'} ${check.isOpening() ? 'is-busy' : ''}`;
    return html`
      <button class="btn is-lg ${classes}" @click=${press}>
        ${state === 'listen' ? nothing : ic('mic')}${tr(phrase)}
      </button>`;
  }

  const card = () => {
    const state = check.state();
    // These three states share the look of an error; the dot is also red while listening, but
    // live.
    const isFailed = ['quiet', 'missing', 'blocked'].includes(state);
    const dot = state === 'listen' ? 'is-err is-live' : isFailed ? 'is-err' : '';
    return html`
      <div class="card miccard is-${state}">
        <div class="top">
          ${ic('mic')}
          <select aria-label=${tr('Микрофон')} @change=${choose}>
            ${microphones
              .rows()
              .map(
                (row) =>
                  html`<option value=${row.id} .selected=${row.id === microphones.chosen()}>${deviceName(row)}</option>`,
              )}
          </select>
          <span class="grow"></span>
          <span class="state ${isFailed ? 'is-err' : ''}"><i class="dot ${dot}"></i>${tr(STATES[state])}</span>
        </div>
        <canvas aria-hidden="true"></canvas>
        <div role="status">
          <p class="words">${tr(
            state === 'ok' ? 'Слышу вас — микрофон работает' : 'Скажите, например: «Привет, Murvo, проверка связи»',
          )}</p>
          <p class="result ${isFailed ? 'is-err' : ''}">${result()}</p>
        </div>
        <div class="foot">${button()}</div>
      </div>`;
  };

  const heading = () =>
    isMac ? html`${tr('Микрофон и')} <em>${tr('вставка')}</em>` : html`${tr('Проверим')} <em>${tr('микрофон')}</em>`;
  const lead = isMac
    ? 'Скажите пару слов — Murvo покажет, что слышит вас. Потом одно разрешение macOS, чтобы текст вставлялся сам.'
    : 'Скажите пару слов — Murvo покажет, что слышит вас. Проверка идёт на этом компьютере, звук никуда не уходит.';

  return {
    name: isMac ? 'Разрешения' : 'Микрофон',
    skip: 'Настроить позже',
    // Asks whether any check was passed, not what the state is now, so a later quiet one doesn't
    // shut the page again. Pasting has to be allowed as well.
    isOpen: () => check.hasPassed() && pasting.isAllowed(),
    hasMain: () => check.state() !== 'ok',
    // The phrase is left untranslated. On a Mac it speaks of permissions only when pasting is
    // allowed too; otherwise a passed check ticks off just the microphone.
    summary: () => (check.hasPassed() ? (isMac && pasting.isAllowed() ? 'Разрешения' : 'Микрофон') : ''),
    enter() {
      // Set before the kick below: the ribbon asks whether it is shown, and would not draw its
      // line on a page that is still off.
      isOn = true;
      murvoEnhanceSelects(obRoot);
      microphones.refreshMicList();
      pasting.look();
      ribbon.kick();
    },
    leave() {
      isOn = false;
      // Closes a microphone that is open, and makes one that is still opening close as soon as it
      // comes. A finished result stays for the next visit.
      check.stop();
    },
    view: () => html`
      <h1 tabindex="-1">${heading()}</h1>
      <p class="lead">${tr(lead)}</p>
      ${card()}
      ${pasting.view()}
      ${wayland.isWayland() ? wayland.view() : html`<p class="ob-note">${ic('lock', 'sm')}${tr(NOTES[platform])}</p>`}`,
  };
}
