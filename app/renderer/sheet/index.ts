import { html, nothing, render } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import type { TextKey } from '../../texts';
import type { Engine } from '../engine/engine';
import { isInsideApp, type Panel } from '../engine/panels';
import { ask } from '../kit/ask';
import { FIELDS } from '../kit/fields';
import { murvoPlural } from '../kit/i18n';
import { createOwnerWatch } from '../kit/owner-watch';
import { murvoEnhanceSelects, murvoRefreshSelect } from '../kit/select';
import { createSupportChat } from '../panels/support-chat';
import { createVoiceMessages } from '../panels/voice-messages';
import { createAuth } from './auth';
import { createFavouritesSheet } from './favourites-sheet';
import { createHistoryPanel } from './history-panel';
import { createHomePanel } from './home-panel';
import { createInsightsPanel } from './insights-panel';
import { createLanguageSheet } from './language-sheet';
import { createMenus } from './menus';
import { createNotesPanel } from './notes-panel';
import { createProfileSheet } from './profile-sheet';
import { createSettingsPanel } from './settings';
import { icon, type Sheet, type View, when } from './sheet';
import { createShowcase } from './showcase';
import { createWelcome } from './welcome';
import { createWordsPanel } from './words';
import { createYouPanel } from './you-panel';

const TABS: readonly (readonly [panel: Panel, label: TextKey])[] = [
  ['dictate', 'navHome'],
  ['history', 'navHistory'],
  ['you', 'navVoice'],
  ['words', 'navWords'],
  ['stats', 'navInsights'],
  ['settings', 'settings'],
];

const STYLES = ['kit/select.css', 'sheet/sheet.css', 'sheet/words/words.css'];

const addStyles = () =>
  Promise.all(
    STYLES.map((href) => {
      const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href });
      document.head.append(link);
      return new Promise((resolve) => {
        link.onload = resolve;
        link.onerror = resolve;
      });
    }),
  );

const isWrittenIn = (field: Element | null | undefined) =>
  field != null && ('value' in field ? field.value : field.textContent) !== '';

/** The older window: the engine's own panels, for a look at them without the newer window. */
export function mountSheet(engine: Engine): void {
  const root = document.createElement('div');
  root.id = 'sheet';
  document.body.append(root);
  document.documentElement.classList.remove('u2-boot');
  engine.api.windowDrawn();

  // Nothing is drawn before the styles are there.
  let isAsked = true;
  let whenDrawn: (() => void)[] = [];
  const draw = () => {
    isAsked = false;
    showcase.renderShowcase();
    render(view(), root);
    murvoEnhanceSelects(root);
    for (const select of root.querySelectorAll('select')) murvoRefreshSelect(select);
    home.followWave();
    const waiting = whenDrawn;
    whenDrawn = [];
    for (const run of waiting) run();
  };
  const redraw = () => {
    if (isAsked) return;
    isAsked = true;
    queueMicrotask(draw);
  };
  const { api, notices, panels } = engine;
  const { text } = engine.language;
  // The newer window has a button for it: a browser that opens by itself takes the focus, and what is dictated then.
  api.onUpdateAvailable((update) => {
    if (update && !update.canInstall) ask(() => api.openDownloadPage());
  });
  const sheet: Sheet = {
    engine,
    api,
    text,
    plural: (key, count) => murvoPlural(engine.language.uiLang(), key, count),
    redraw,
    afterDrawing: (run) => void whenDrawn.push(run),
  };

  const leaveResult = () => void (engine.home.homeState() === 'result' && engine.setHomeState('idle'));
  function showHome() {
    engine.showPanel('dictate');
    leaveResult();
  }

  const favourites = createFavouritesSheet(sheet);
  const languages = createLanguageSheet(sheet);
  const profile = createProfileSheet(sheet);
  const menus = createMenus(sheet, {
    openProfile: profile.openProfile,
    openLanguages() {
      showHome();
      languages.openLangSheet();
    },
    openDictionary() {
      showHome();
      home.toggleFuncPanel('func-words');
    },
  });
  const showcase = createShowcase(sheet, menus.isMenuOpen);
  const home = createHomePanel(sheet, { languages, showcase });
  const welcome = createWelcome(sheet);
  const owner = createOwnerWatch({ isRecording: engine.recording.isDictating, reload: () => location.reload() });
  const auth = createAuth(sheet, owner.during);
  const settings = createSettingsPanel(sheet, favourites);
  const history = createHistoryPanel(sheet);
  const insights = createInsightsPanel(sheet);
  const notes = createNotesPanel(sheet);
  const words = createWordsPanel(sheet);
  const visited = { support: createSupportChat(engine), voice: createVoiceMessages(engine) };
  const you = createYouPanel(sheet);

  const offline = () => html`
    <div class="stage"><h1>${text('offlineTitle')}</h1><p class="dim">${text('offlineHint')}</p><div class="sweep"></div></div>`;

  const headView = (title: string, about = '') => html`
    <header class="line-of">
      <button class="round" title=${text('back')} aria-label=${text('back')} @click=${() => engine.showPanel(panels.cameFrom())}>
        ${icon('left')}
      </button>
      <h1>${title}</h1><span class="dim">${about}</span>
    </header>`;

  function panelView(panel: Panel): View {
    const views: Partial<Record<Panel, () => View>> = {
      dictate: home.view,
      history: history.view,
      stats: insights,
      notes: notes.view,
      words: words.view,
      support: () => html`${headView(text('spTitle'))} ${visited.support.element}`,
      voice: () => html`${headView(text('vmsgTitle'), text('menuVoiceHint'))} ${visited.voice.element}`,
      you: you.view,
      settings,
      welcome,
      auth,
      offline,
    };
    return views[panel]?.() ?? headView('');
  }

  /** A tab that is on already brings its panel back to rest. */
  function press(panel: Panel) {
    if (panel !== panels.currentTab()) return engine.showPanel(panel);
    history.close();
    engine.setHomeState('idle');
  }
  const windowButton = (
    id: string,
    label: TextKey,
    name: Parameters<typeof icon>[0],
    act: () => Promise<unknown>,
  ) => html`
    <button id=${id} class="round is-sm" title=${text(label)} aria-label=${text(label)} @click=${() => ask(act)}>${icon(name)}</button>`;

  function hotkeyChip() {
    const { pushToTalk, globalShortcut } = engine.account.settings();
    const active = engine.language.hotkeyLabel(engine.environment.lastEnv()?.hotkeyActive);
    const label = active || (pushToTalk === false ? engine.language.hotkeyLabel(globalShortcut) : text('pttChip'));
    const tips = [
      active || pushToTalk === false ? text('hotkeyTip') : '',
      pushToTalk === false ? '' : text('setPttSub'),
    ];
    return html`<span id="hotkey-label" class="kbd" title=${tips.filter(Boolean).join(' · ')}>${label}</span>`;
  }

  const insideView = () => html`
    ${when(
      !['listening', 'processing'].includes(engine.home.homeState()),
      () => html`
        <nav id="tabbar" class="seg">${TABS.map(
          ([panel, label]) => html`
            <button class="sheet-tab ${panel === panels.currentTab() ? 'is-on' : ''}" data-tab=${panel} @click=${() => press(panel)}>${text(label)}</button>`,
        )}</nav>`,
    )}
    <span class="grow"></span>${hotkeyChip()} ${menus.bellView()} ${menus.view()}`;

  function questionView() {
    const question = notices.question();
    if (!question) return nothing;
    return html`
      <div id="confirm" class="scrim">
        <div class="sheet is-ask" role="alertdialog" aria-modal="true" aria-labelledby="confirm-title">
          <h2 id="confirm-title">${question.title}</h2><p id="confirm-body" class="dim">${question.body}</p>
          <div class="sheet-acts">
            <button id="confirm-cancel" class="btn" @click=${() => notices.answer(false)}>${text('cancel')}</button>
            <button id="confirm-yes" class="btn is-main" @click=${() => notices.answer(true)}>${question.confirm}</button>
          </div>
        </div>
      </div>`;
  }

  function view() {
    const panel = panels.currentTab();
    const notice = notices.notice();
    const isCovered = words.hasSheet() || you.hasQuiz() || profile.isOpen();
    return html`
      <header class="sheet-bar ${isInsideApp(panel) ? 'is-inside' : ''}" ?inert=${isCovered}>
        <b class="brand">MURVO</b>
        ${isInsideApp(panel) ? insideView() : html`<span class="grow"></span>`}
        <div class="wbtns">
          ${windowButton('win-min', 'winMin', 'down', api.minimize)}
          ${windowButton('win-max', document.body.classList.contains('is-maximised') ? 'winRestore' : 'winMax', 'up', api.toggleMaximise)}
          ${windowButton('win-close', 'winClose', 'x', api.close)}
        </div>
      </header>
      ${keyed(panel, html`<main id="panel-${panel}" class="panel" ?inert=${isCovered}>${panelView(panel)}</main>`)}
      <p id="notice" class="toast ${notice?.isError ? 'is-err' : ''}" role="status" ?hidden=${!notice}>
        ${icon(notice?.isError ? 'alert' : 'check')}<span>${notice?.text}</span>
      </p>
      ${languages.view()} ${favourites.view()} ${profile.view()} ${notes.menuView()} ${words.sheetView()} ${you.quizView()}
      ${questionView()}`;
  }

  /** One Escape closes one thing. */
  function closeTop(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    if (notices.question()) notices.answer(false);
    else if (favourites.isOpen()) favourites.closeFavLangs();
    else if (
      ![words.closeSheet, you.closeQuiz, profile.close, notes.closeNoteMenu, menus.close].some((close) => close())
    ) {
      languages.closeLangSheet();
    }
  }

  engine.onState(() => {
    const state = engine.account.state();
    if (state?.state === 'main') owner.signedIn(state.email ?? state.account?.email ?? '');
    redraw();
  });
  engine.onHomeState((next) => {
    home.setHomeState(next);
    owner.reloadIfStale();
  });
  engine.onResult(home.renderResult);
  panels.whenLeaving((_left, next) => {
    languages.closeLangSheet();
    // The settings are out of sight here, also without a connection.
    if (next !== 'settings') engine.hotkey.disarm();
  });
  for (const panel of ['support', 'voice'] as const) {
    const { enter, isBusy, needsPage } = visited[panel];
    let leave = () => {};
    panels.whenEntering((shown) => {
      leave();
      leave = shown === panel ? enter() : () => {};
    });
    panels.busyWhile(panel, isBusy, needsPage);
  }
  // Most of what is typed into this window is kept nowhere else. A note saves itself.
  panels.busyWhile(
    'dictate',
    () => false,
    () =>
      panels.currentTab() !== 'notes' && document.hasFocus() && isWrittenIn(document.activeElement?.closest(FIELDS)),
  );
  const { startWaveLoop, stopWaveLoop } = engine.recording.waves;
  engine.activity.onScreenChange((onScreen) => (onScreen ? startWaveLoop() : stopWaveLoop()));
  startWaveLoop();

  let asked = notices.question();
  notices.onChange(() => {
    if (notices.question() && notices.question() !== asked) {
      sheet.afterDrawing(() => root.querySelector<HTMLElement>('#confirm-cancel')?.focus());
    }
    asked = notices.question();
    redraw();
  });
  for (const { onChange } of [
    panels,
    engine.environment,
    engine.hotkey,
    engine.microphones,
    engine.records.dictionary,
    engine.activity,
  ]) {
    onChange(redraw);
  }
  engine.records.support.onUnread(redraw);
  engine.account.onSettings(redraw);
  engine.choices.onChange(redraw);
  engine.language.onChange(redraw);
  engine.home.onLastResult(redraw);
  engine.result.onBusyChange(redraw);
  api.onMaximised(redraw);
  document.addEventListener('keydown', closeTop);
  window.addEventListener('resize', home.refit);
  addStyles().then(draw);
}
