import type { StateSnapshot } from '../../shared/account';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';
import { type PutText, textAtCaret } from '../kit/caret';
import { murvoGuessUiLanguage, murvoT } from '../kit/i18n';
import { reasonOf } from '../kit/reason';
import { createRecords } from '../records';
import { emptyForms, forgetKept } from '../records/kept-here';
import { createAccount } from './account';
import { createAccountData } from './account-data';
import { createActivity } from './activity';
import { playFile, sayText, wireAgentSpeech } from './agent-speech';
import { watchCaret } from './caret-watch';
import { CHOICE_SETTINGS, createChoices, languageChoices } from './choices';
import { createEnvironment } from './environment';
import { createFavourites } from './favourites';
import { createHome, type HomeState } from './home';
import { createHotkey } from './hotkey';
import { createLabels } from './labels';
import { createLanguage } from './language';
import { createNotices } from './notices';
import { createPairs } from './pairs';
import { wirePanelSteps } from './panel-steps';
import { createPanels, type Panel } from './panels';
import { createPickers } from './pickers';
import { wireMainEvents } from './pushes';
import { createRecording } from './recorder';
import { createMicrophoneList } from './recorder/microphone-list';
import { createReporter } from './report';
import { createResult } from './result';
import { createTheme } from './theme';

export type Engine = ReturnType<typeof createEngine>;

/** Long enough for the first screen to be there. */
const WARM_UP_MS = 1000;

/** The part of the page that owns the microphone and follows the main process, whatever is drawn over it. */
export function createEngine(api: MurvoBridge, page: Document) {
  const root = page.documentElement;
  const report = createReporter(api);
  const notices = createNotices();
  const panels = createPanels(report);
  const choices = createChoices();
  const activity = createActivity(page);
  watchCaret(api, page);
  const environment = createEnvironment();
  const language = createLanguage(root);
  const theme = createTheme(root, () => account.settings().theme, matchMedia('(prefers-color-scheme: dark)'));

  const stateApplied = createAnnouncer('state');
  const homeStateSet = createAnnouncer<[state: HomeState]>('home state');
  const resultDrawn = createAnnouncer('result');
  const panelShown = createAnnouncer<[panel: Panel]>('panel shown');

  function showPanel(panel: Panel) {
    panels.showPanel(panel);
    panelShown.tell(panel);
  }
  function setHomeState(next: HomeState) {
    home.setHomeState(next);
    homeStateSet.tell(next);
  }
  /** What the home shows of them. Whatever could not be read at the start is asked for again when the service is back. */
  function openRecords() {
    records.support.startSupportPolling();
    records.words.loadOnce();
    records.notes.sendCutOff();
    home.restoreLastResult();
  }
  function applyState(next: StateSnapshot) {
    environment.setEnvironment(next.environment);
    account.applyState(next);
    pickers.follow(next.state === 'main');
    if (next.state === 'auth') records.accountLeft();
    if (next.state === 'main') openRecords();
    stateApplied.tell();
  }

  const text = language.text;
  const { showNotice, murvoConfirm } = notices;
  const complain = (key: TextKey) => showNotice(text(key), true);
  const isInSight = () => activity.windowOnScreen() && !page.hidden;
  const shown = { api, text, showNotice, setHomeState, renderResult: resultDrawn.tell };

  const account = createAccount({
    choices,
    panels,
    showPanel,
    setStyle: (name, value) => root.style.setProperty(name, value),
    saveSettings: (changed) => ask(() => api.saveSettings(changed)),
  });
  const { settings, saveSettings, onSetting } = account;
  const email = () => account.state()?.email ?? '';
  emptyForms(api.run, localStorage);
  const records = createRecords({
    api,
    pins: {
      pinnedIds: account.pinnedIds,
      savePins: (ids) => void saveSettings({ pinnedHistoryIds: [...ids] }),
    },
    isChatOpen: () => panels.currentTab() === 'support',
    isInSight,
    email,
    storage: localStorage,
    uiLang: language.uiLang,
    findText: (key) => murvoT(language.uiLang(), key),
  });
  language.onChange(records.languageChanged);
  const home = createHome({
    ...shown,
    journal: records.journal,
    spokenLanguage: () => choices.value('source'),
    pairLabels: choices.pairLabels,
    isInSight,
  });
  const microphones = createMicrophoneList({ devices: navigator.mediaDevices, settings, saveSettings, text });
  const recording = createRecording({
    api,
    choices,
    home,
    settings,
    refreshMicList: microphones.refreshMicList,
    setHomeState,
    complain,
    isInUse: panels.needPage,
    reportRendererError: report,
  });

  const labels = createLabels(text, choices);
  const favourites = createFavourites(account);
  const pairs = createPairs({ choices, settings, saveSettings, uiLang: language.uiLang, langLabel: labels.langLabel });
  const pickers = createPickers({
    api,
    people: records.people,
    roles: records.roles,
    choices,
    settings,
    saveSettings,
    complain: (answer) => showNotice(reasonOf(answer, text('genericError')), true),
  });
  const result = createResult({
    ...shown,
    api: { restyle: (request) => api.restyle(request), editHistory: records.journal.saveHistoryEdit },
    choices,
    home,
    isDictating: recording.isDictating,
    reloadPickers: pickers.reloadPickers,
  });

  const hotkey = createHotkey({
    api,
    page: window,
    saveSettings,
    refused: (need) => complain(need === 'typing' ? 'setHotkeyTyping' : 'setHotkeyReserved'),
  });
  const accountData = createAccountData({
    ...shown,
    murvoConfirm,
    imported: records.imported,
    email,
    deleted(address) {
      forgetKept(address, localStorage);
      // Nor does the page remember anything, should the same address be signed up again.
      location.reload();
    },
  });

  choices.onPick((list, value) => {
    if (list !== 'model') saveSettings({ [CHOICE_SETTINGS[list]]: value });
  });
  onSetting('uiLanguage', () => language.applyI18n(settings().uiLanguage || murvoGuessUiLanguage()));
  onSetting('theme', () => theme.applyTheme());
  onSetting('pinnedHistoryIds', records.journal.pinsChanged);
  onSetting('preferredMicId', () => {
    recording.microphone.dropStaleMic();
    microphones.followChosen();
  });
  onSetting('favoriteLanguages', () => {
    choices.fill('source', languageChoices(favourites.speak()));
    choices.fill('output', languageChoices(favourites.write()));
  });
  recording.onMicrophoneOpened(microphones.microphoneOpened);
  wirePanelSteps({
    panels,
    home,
    setHomeState,
    widenWindow: (yes) => void ask(() => api.windowWide(yes)),
    refreshMicList: () => void microphones.refreshMicList(),
    disarmHotkey: () => void hotkey.disarm(),
  });

  /** One that no take of this page waits for. */
  function showText(text: string, putText: PutText | null = null): void {
    const standing = recording.isDictating() ? 'covered' : 'current';
    const answer = { ok: true as const, result: { id: '', final_text: text, raw_text: '' } };
    home.handleDictationResult(answer, { voice: null, startedInWindow: false, putText, standing });
  }

  /** Nothing is missed: the subscriptions stand before the state is asked for. */
  async function boot(): Promise<void> {
    language.setPlatform(api.platform);
    navigator.mediaDevices.addEventListener('devicechange', () => {
      recording.microphone.dropStaleMic();
      microphones.refreshMicList();
    });
    const cameOrWent = () => void (isInSight() && records.support.cameInSight());
    page.addEventListener('visibilitychange', cameOrWent);
    activity.onScreenChange((onScreen) => {
      if (!onScreen) hotkey.disarm();
      cameOrWent();
    });
    wireMainEvents({
      api,
      page: { openTab: account.openTab, applyState, showNotice },
      recorder: recording.recorder,
      samples: recording.samples,
      activity,
      environment,
      text: language.text,
      recovered: home.recovered,
      showText,
      syncMaximised: (yes) => page.body.classList.toggle('is-maximised', yes),
      syncFullScreen: (yes) => page.body.classList.toggle('is-fullscreen', yes),
    });
    wireAgentSpeech({
      api,
      playFile,
      sayText,
      // Written for whoever asked in this window, like a dictation.
      showText: (text) => showText(text, textAtCaret()),
    });
    setTimeout(recording.warmUp, WARM_UP_MS);
    ask(() => api.localEarStatus()).then(recording.samples.setLocalEar);

    // Sent first, so that the state knows of it.
    api.languageGuessed(murvoGuessUiLanguage());
    applyState(await api.getState());
  }

  return {
    api,
    boot,
    applyState,
    showPanel,
    setHomeState,
    showNotice,
    murvoConfirm,
    /** After each state, when everything that follows from it is in place. */
    onState: stateApplied.hear,
    onHomeState: homeStateSet.hear,
    /** The record behind the result is to be drawn; comes before `onHomeState` with "result". */
    onResult: resultDrawn.hear,
    /** After each call of `showPanel`, also for the panel that was on. */
    onPanel: panelShown.hear,
    account,
    accountData,
    activity,
    choices,
    environment,
    favourites,
    home,
    hotkey,
    labels,
    language,
    microphones,
    notices,
    pairs,
    panels,
    pickers,
    recording,
    records,
    result,
    theme,
  };
}
