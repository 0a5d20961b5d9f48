import type { StateSnapshot } from '../../shared/account';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { ask } from '../kit/ask';
import { murvoGuessUiLanguage } from '../kit/i18n';
import { createAccount } from './account';
import { createAccountData } from './account-data';
import { createActivity } from './activity';
import { playFile, sayText, wireAgentSpeech } from './agent-speech';
import { CHOICE_SETTINGS, createChoices, languageChoices } from './choices';
import { createDictionary } from './dictionary';
import { createEnvironment } from './environment';
import { createFavourites } from './favourites';
import { createHome, type HomeState } from './home';
import { createHotkey } from './hotkey';
import { createLabels } from './labels';
import { createLanguage } from './language';
import { createNotices, type Question } from './notices';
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
import { createTraits } from './traits';
import { createVoices } from './voices';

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

  const text = language.text;
  const showNotice = (message: string, isError?: boolean) => functions.showNotice(message, isError);
  const complain = (message: string | undefined) => showNotice(message || text('genericError'), true);
  const shown = { api, text, showNotice, setHomeState, renderResult: () => functions.renderResult() };

  const account = createAccount({
    choices,
    currentTab: panels.currentTab,
    showPanel: (panel) => functions.showPanel(panel),
    setStyle: (name, value) => root.style.setProperty(name, value),
    saveSettings: (changed) => ask(() => api.saveSettings(changed)),
  });
  const { settings, saveSettings, onSetting } = account;
  const home = createHome({
    ...shown,
    spokenLanguage: () => choices.value('source'),
    pairLabels: choices.pairLabels,
    isInSight: () => activity.windowOnScreen() && !page.hidden,
  });
  const recording = createRecording({
    api,
    choices,
    home,
    settings,
    setHomeState,
    hasFocus: () => page.hasFocus(),
    complain: (key: TextKey) => complain(text(key)),
    reportRendererError: report,
  });

  const labels = createLabels(text, choices);
  const favourites = createFavourites(account);
  const pairs = createPairs({ choices, settings, saveSettings, uiLang: language.uiLang, langLabel: labels.langLabel });
  const pickers = createPickers({ api, choices, settings, saveSettings, complain });
  const result = createResult({
    ...shown,
    choices,
    home,
    isDictating: recording.isDictating,
    reloadPickers: pickers.reloadPickers,
  });
  const dictionary = createDictionary(api);
  const traits = createTraits(api, language.uiLang);
  const voices = createVoices(text);

  const microphones = createMicrophoneList({ devices: navigator.mediaDevices, settings, text });
  const hotkey = createHotkey({
    api,
    page: window,
    saveSettings,
    refused: (need) => complain(text(need === 'typing' ? 'setHotkeyTyping' : 'setHotkeyReserved')),
  });
  const accountData = createAccountData({
    ...shown,
    murvoConfirm: (question) => functions.murvoConfirm(question),
    imported: pickers.reloadPickers,
  });

  choices.onPick((list, value) => {
    if (list !== 'model') saveSettings({ [CHOICE_SETTINGS[list]]: value });
  });
  onSetting('uiLanguage', () => language.applyI18n(settings().uiLanguage || murvoGuessUiLanguage()));
  onSetting('theme', () => theme.applyTheme());
  onSetting('preferredMicId', recording.microphone.dropStaleMic);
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

  /** Nothing is missed: the subscriptions stand before the state is asked for. */
  async function boot(): Promise<void> {
    language.setPlatform(api.platform);
    navigator.mediaDevices.addEventListener('devicechange', () => {
      recording.microphone.dropStaleMic();
      microphones.devicesChanged();
    });
    activity.onScreenChange((onScreen) => {
      if (onScreen) return functions.startWaveLoop();
      recording.waves.stopWaveLoop();
      hotkey.disarm();
    });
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
    wireAgentSpeech({
      api,
      playFile,
      sayText,
      handleDictationResult(answer) {
        const standing = recording.isDictating() ? 'covered' : 'current';
        home.handleDictationResult(answer, { voice: null, startedInWindow: false, standing });
      },
    });
    functions.startWaveLoop();
    setTimeout(recording.warmUp, WARM_UP_MS);
    ask(() => api.localEarStatus()).then(recording.samples.setLocalEar);

    functions.applyState(await api.getState());
  }

  return Object.assign(functions, {
    api,
    boot,
    account,
    accountData,
    activity,
    choices,
    dictionary,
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
    result,
    theme,
    traits,
    voices,
  });
}
