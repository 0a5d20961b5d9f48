import type { StateSnapshot } from '../../shared/account';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { ask } from '../kit/ask';
import { murvoGuessUiLanguage } from '../kit/i18n';
import { createAccount } from './account';
import { createActivity } from './activity';
import { CHOICE_SETTINGS, createChoices, languageChoices } from './choices';
import { createDictionary } from './dictionary';
import { createEnvironment } from './environment';
import { createFavourites } from './favourites';
import { createHome, type HomeState } from './home';
import { createLabels } from './labels';
import { createLanguage } from './language';
import { createNotices, type Question } from './notices';
import { createPairs } from './pairs';
import { createPanels, type Panel } from './panels';
import { createPickers } from './pickers';
import { wireMainEvents } from './pushes';
import { createRecording } from './recording';
import { createReporter } from './report';
import { createResult } from './result';
import { createTheme } from './theme';

/** An interface laid over the engine may replace or wrap these. The engine's own calls go through them too. */
export interface Replaceable {
  showPanel(name: Panel): void;
  applyState(next: StateSnapshot): void;
  setHomeState(next: HomeState): void;
  /** Draws the record behind the result. */
  renderResult(): void;
  showNotice(text: string, isError?: boolean): void;
  murvoConfirm(question: Question): Promise<boolean>;
  startWaveLoop(): void;
}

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
  const environment = createEnvironment();
  const language = createLanguage(root);
  const theme = createTheme(root, () => account.settings().theme, matchMedia('(prefers-color-scheme: dark)'));

  const functions: Replaceable = {
    showPanel: panels.showPanel,
    applyState: (next) => {
      environment.setEnvironment(next.environment);
      account.applyState(next);
      pickers.follow(next.state === 'main');
      if (next.account && !home.lastResult()) home.restoreLastResult();
    },
    setHomeState: (next) => home.setHomeState(next),
    renderResult: () => {},
    showNotice: notices.showNotice,
    murvoConfirm: notices.murvoConfirm,
    startWaveLoop: () => recording.waves.startWaveLoop(),
  };
  const setHomeState = (next: HomeState) => functions.setHomeState(next);

  const account = createAccount({
    choices,
    applyI18n: language.applyI18n,
    applyTheme: () => theme.applyTheme(),
    currentTab: panels.currentTab,
    showPanel: (panel) => functions.showPanel(panel),
    setStyle: (name, value) => root.style.setProperty(name, value),
    saveSettings: (changed) => void ask(() => api.saveSettings(changed)),
  });
  const home = createHome({
    api,
    setHomeState,
    renderResult: () => functions.renderResult(),
    showNotice: (text, isError) => functions.showNotice(text, isError),
    text: language.text,
    spokenLanguage: () => choices.value('source'),
    pairLabels: choices.pairLabels,
    isInSight: () => activity.windowOnScreen() && !page.hidden,
  });
  const recording = createRecording({
    api,
    choices,
    home,
    settings: account.settings,
    setHomeState,
    hasFocus: () => page.hasFocus(),
    complain: (key: TextKey) => functions.showNotice(language.text(key), true),
    reportRendererError: report,
  });

  const pickers = createPickers({
    api,
    choices,
    settings: account.settings,
    saveSettings: account.saveSettings,
    complain: (message) => functions.showNotice(message || language.text('genericError'), true),
  });
  const result = createResult({
    api,
    choices,
    home,
    isDictating: recording.isDictating,
    setHomeState,
    renderResult: () => functions.renderResult(),
    showNotice: (text, isError) => functions.showNotice(text, isError),
    text: language.text,
    reloadPickers: pickers.reloadPickers,
  });
  const labels = createLabels(language.text, choices);
  const favourites = createFavourites(account);
  const pairs = createPairs({ ...account, choices, uiLang: language.uiLang, langLabel: labels.langLabel });
  const dictionary = createDictionary(api);

  let ordered = '';
  account.onSettings(() => {
    const order = favourites.codes().join();
    if (order === ordered) return;
    ordered = order;
    choices.fill('source', languageChoices(favourites.speak()));
    choices.fill('output', languageChoices(favourites.write()));
  });
  choices.onPick((list, value) => {
    if (list !== 'model') account.saveSettings({ [CHOICE_SETTINGS[list]]: value });
  });

  /** Nothing is missed: the subscriptions stand before the state is asked for. */
  async function boot(): Promise<void> {
    language.setPlatform(api.platform);
    navigator.mediaDevices.addEventListener('devicechange', recording.microphone.dropStaleMic);
    activity.onScreenChange((onScreen) => (onScreen ? functions.startWaveLoop() : recording.waves.stopWaveLoop()));
    wireMainEvents({
      api,
      page: functions,
      recorder: recording.recorder,
      samples: recording.samples,
      activity,
      environment,
      text: language.text,
      restoreLastResult: home.restoreLastResult,
      syncMaximised: (yes) => page.body.classList.toggle('is-maximised', yes),
      syncFullScreen: (yes) => page.body.classList.toggle('is-fullscreen', yes),
    });
    functions.startWaveLoop();
    setTimeout(recording.warmUp, WARM_UP_MS);
    ask(() => api.localEarStatus()).then(recording.samples.setLocalEar);

    const state = await api.getState();
    language.applyI18n(state.settings.uiLanguage || murvoGuessUiLanguage());
    functions.applyState(state);
  }

  return Object.assign(functions, {
    api,
    boot,
    account,
    activity,
    choices,
    dictionary,
    environment,
    favourites,
    home,
    labels,
    language,
    notices,
    pairs,
    panels,
    pickers,
    recording,
    report,
    result,
    theme,
  });
}
