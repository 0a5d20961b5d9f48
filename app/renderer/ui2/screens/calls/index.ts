/*
 * Builds the calls screen and ties its parts together. Pushes from the api go into `lines`, into
 * `state` or to the open kept call, and a redraw makes the page from what these hold. Held here is
 * only the chosen tab; without a choice the page shows the live talk if there is one, or else the
 * kept calls. The parts reach each other through callbacks, some of them to parts made further
 * down, so these may run only when everything is built. The last step looks for a call that is
 * already going on.
 */
import { html, nothing } from 'lit-html';
import { ask } from '../../../kit/ask';
import { createScreen } from '../../core/screen';
import type { Join } from '../../u2';
import { createAsking } from './asking';
import { coveredBySubtitles, windowPlace } from './covered';
import { createFeed } from './feed';
import { createKept } from './kept';
import { createKeptCall } from './kept-call';
import { createLines } from './lines';
import { createModelsSheet } from './models';
import { createOptions } from './options';
import { createPair } from './pair';
import { createStage } from './stage';
import { createCallsState } from './state';

declare module '../../u2' {
  interface U2 {
    /** The calls that are kept: opens one over the window, or reads their list again. */
    readonly callsHistory: { open(id: string): Promise<void>; load(): Promise<void> };
    /** A call is heard now. */
    isInCall(): boolean;
  }
}

type Tab = 'live' | 'hist';

const LEAD = {
  here: 'Перевод любого звонка и видео — субтитрами и голосом. Слушает и переводит этот компьютер, без интернета.',
  cloud:
    'Перевод любого звонка и видео — субтитрами и голосом. Слушает и переводит облако — быстро на любом компьютере.',
};

/** The call's last words reach its record a little after its end. */
const KEPT_AFTER_MS = [1000, 8000];

/** Whatever the computer plays, heard and translated: subtitles, voices in both directions, and what remains of it. */
export const joinCalls: Join<'callsHistory' | 'isInCall'> = (u2) => {
  const { api, ic, tr } = u2;
  /** None: whichever has something to show. */
  let chosen: Tab | null = null;

  // `screen` and `models` are set further down, so nothing may call this while the parts are still
  // being created.
  function redraw() {
    screen.redraw();
    models.redraw();
  }
  const lines = createLines();
  const state = createCallsState(u2, {
    changed: redraw,
    // A start opens a new session in `lines` and brings the live tab forward, whatever was chosen
    // before. A stop leaves the tab alone and reads the kept list twice, after 1 and after 8
    // seconds, so that a record completed between the two is still shown whole.
    turned(isOn) {
      if (!isOn) {
        for (const ms of KEPT_AFTER_MS) setTimeout(kept.load, ms);
        return;
      }
      lines.begin();
      chosen = 'live';
    },
    lacksModel: () => models.open(),
  });
  const models = createModelsSheet(u2, state);
  const asking = createAsking(u2);
  // `open` is wrapped in a function because `keptCall` is made on the next line and needs `kept`
  // itself; passing `keptCall.open` directly would fail here.
  const kept = createKept(u2, { state, redraw, open: (id) => keptCall.open(id) });
  const keptCall = createKeptCall(u2, { state, asking, reload: kept.load, drop: kept.drop });
  const feed = createFeed(u2, { state, lines, asking, redraw, cleared: () => setTab(null) });
  const options = createOptions(u2, state, redraw);
  const pair = createPair(u2, state, models.open);
  const stage = createStage(u2, state);

  // The person's choice comes first. With none, lines left from a call that has ended still hold
  // the live tab.
  const curTab = (): Tab => chosen ?? (state.isOn() || lines.items().length > 0 ? 'live' : 'hist');
  function setTab(tab: Tab | null) {
    chosen = tab;
    // Asks `curTab` and not `tab`, which may be null and then stands for either of the two.
    if (curTab() === 'hist') kept.load();
    else feed.toEnd();
    redraw();
  }

  function goButton() {
    const [isOn, isAsked] = [state.isOn(), state.isAsked()];
    // A running call can be stopped even where starting one is not supported.
    const isPossible = isOn || state.isSupported();
    const look = isAsked ? 'is-off' : isPossible && !isOn ? 'is-main' : '';
    // One button, and never disabled while the answer is on its way: it keeps the keyboard.
    return html`
      <button id="cl-go" class="btn is-lg ${look}" ?disabled=${!isPossible} aria-disabled=${isAsked} @click=${state.startOrStop}>
        ${ic(isOn ? 'x' : 'speaker')}${tr(isOn ? 'Остановить' : 'Слушать звонок')}
      </button>`;
  }

  const tabButton = (tab: Tab, name: string, count: number | null) => html`
    <button class="tab ${curTab() === tab ? 'is-on' : ''}" data-tab=${tab} role="tab" aria-selected=${curTab() === tab}
      @click=${() => setTab(tab)}>${name}${count ? html`<span class="count num">${count}</span>` : nothing}</button>`;

  function view() {
    const key = u2.heldKeysName() || u2.hotkeyName() || tr('клавишу Murvo');
    const tab = curTab();
    // The count is null until the list was read, and null counts as words here. The picture
    // therefore waits for a list known to be empty and does not flash up before the calls appear.
    const hasWords = tab === 'live' ? lines.items().length > 0 : kept.count() !== 0;
    // Subtitles count as shown unless the setting is exactly false, so one that was never set
    // means on.
    const hasSubtitles = state.isOn() && state.settings().callsOverlay !== false;
    const note = options.translatorNote();
    // Calls or lines to read need the room more than a picture.
    const isPictured = stage.isFree() && !hasWords;
    const covered = hasSubtitles ? coveredBySubtitles(windowPlace()) : 0;
    return html`
      <div class="cl" .style=${`--covered: ${covered}px`}>
        <header class="head"><h1 class="grow">${tr('Звонки')}</h1>${goButton()}</header>
        <p class="cl-lead">${tr(state.isCloud() ? LEAD.cloud : LEAD.here)}</p>
        ${pair.pairCard(key)}
        <div class="cl-left ${state.to() ? '' : 'is-short'}">${options.optionsCard(key)} ${pair.whereCard()} ${isPictured ? nothing : note}</div>
        <div class="cl-right">
          ${isPictured ? html`${stage.picture()} ${note}` : stage.line()}
          <div class="card cl-feed">
            <header class="feed-head">
              <div class="tabs" role="tablist">
                ${tabButton('live', tr('Что говорят'), null)} ${tabButton('hist', tr('История звонков'), kept.count())}
              </div>
              <span class="grow"></span>
              ${tab === 'live' ? feed.tools() : nothing}
            </header>
            ${feed.feedView(tab === 'live')} ${kept.pastView(tab === 'hist')}
          </div>
        </div>
      </div>`;
  }

  const screen = createScreen(u2, 'calls', {
    view,
    enter() {
      feed.toEnd();
      kept.load();
      // The first words of a call find everything loaded.
      state.follow(api.callsWarm).then(() => {
        // Asked after `callsWarm` has been followed, and only while `gpu` is null. Without a
        // status the comparison is with undefined, and no check is started.
        if (state.status()?.translator.gpu === null) state.follow(api.callsTranslatorCheck);
      });
      return [u2.engine.account.onSettings(redraw), u2.engine.environment.onChange(redraw), u2.on('ear', redraw)];
    },
    isBusy: state.isOn,
  });

  // The covered height is measured from the window's place at each drawing, so a change of size
  // needs a new one. Focus brings another chance to measure after the window was moved.
  window.addEventListener('resize', screen.redraw);
  window.addEventListener('focus', screen.redraw);
  u2.on('callsLang', state.refresh);
  api.onCallsState(state.setStatus);
  api.onCallsSummary(({ id, summary }) => keptCall.setSummary(id, summary));
  // Makes a listener that first stores the event and then draws, so the page already has the new
  // words in it. Only the screen is drawn, not the models sheet.
  const heard =
    <Event>(take: (event: Event) => void) =>
    (event: Event) => {
      take(event);
      screen.redraw();
    };
  api.onCallsLine(heard(lines.line));
  api.onCallsTrans(heard(lines.trans));
  api.onCallsFix(heard(lines.fix));
  api.onCallsMark(heard(lines.mark));
  api.onCallsReply(
    heard((reply) => {
      lines.reply(reply);
      feed.toEnd();
    }),
  );
  /** The page may have been loaded anew in the middle of a call. */
  async function catchUp() {
    // The state has to be fresh before `isOn` is asked, or a call that is on would be passed over.
    // The list then gives the id of the current record, and the record its lines and questions. If
    // a step fails, the page goes on with the pushes alone.
    await state.refresh();
    if (!state.isOn()) return;
    const now = (await ask(api.callsHistoryList))?.now;
    const answer = now ? await ask(() => api.callsHistoryRead(now)) : null;
    if (!answer?.ok) return;
    lines.catchUp(answer.call);
    feed.toEnd();
    screen.redraw();
  }
  catchUp();

  return { callsHistory: { open: keptCall.open, load: kept.load }, isInCall: state.isOn };
};
