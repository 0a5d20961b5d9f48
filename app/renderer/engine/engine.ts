import type { StateSnapshot } from '../../shared/account';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';
import { murvoGuessUiLanguage } from '../kit/i18n';
import { createAccount } from './account';
import { createActivity } from './activity';
import { createAudioGraph } from './audio-graph';
import { CHOICE_SETTINGS, createChoices } from './choices';
import { createEnvironment } from './environment';
import { createHandover } from './handover';
import { createHome, type HomeState } from './home';
import { createLanguage } from './language';
import { createLevels } from './levels';
import { createMicrophone } from './microphone';
import { createNotices, type Question } from './notices';
import { createOscillogram } from './oscillogram';
import { createPanels, type Panel } from './panels';
import { wireMainEvents } from './pushes';
import { createRecorder } from './recorder';
import { createReporter } from './report';
import { createSamples, newPcmNode, pcm16k } from './samples';
import { createVoiceLevels } from './tail';
import { createStage } from './take';
import { createTheme } from './theme';
import { createWaves, type WaveMode } from './waves';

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

const saved = Object.entries(CHOICE_SETTINGS);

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
  const micState = createAnnouncer<[state: WaveMode]>('microphone state');
  const dictated = createAnnouncer<[ear: 'local' | 'cloud']>('dictated');
  const microphoneOpened = createAnnouncer('microphone opened');

  const functions: Replaceable = {
    showPanel: panels.showPanel,
    applyState: (next) => {
      account.applyState(next);
      environment.setEnvironment(next.environment);
    },
    setHomeState: (next) => home.setHomeState(next),
    renderResult: () => {},
    showNotice: notices.showNotice,
    murvoConfirm: notices.murvoConfirm,
    startWaveLoop: () => waves.startWaveLoop(),
  };

  const complain = (key: TextKey) => functions.showNotice(language.text(key), true);
  const settings = () => account.settings();
  const spokenLanguage = () => choices.value('source') || 'auto';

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
    setHomeState: (next) => functions.setHomeState(next),
    renderResult: () => functions.renderResult(),
    showNotice: (text, isError) => functions.showNotice(text, isError),
    text: language.text,
    spokenLanguage,
    pairLabels: choices.pairLabels,
    isInSight: () => activity.windowOnScreen() && !page.hidden,
  });

  const graph = createAudioGraph({ newContext: () => new AudioContext(), opened: () => void samples.pcmWorklet() });
  const samples = createSamples({ api, graph, settings, spokenLanguage, newNode: newPcmNode });
  const microphone = createMicrophone({
    devices: navigator.mediaDevices,
    platform: api.platform,
    preferredMicId: () => settings().preferredMicId ?? '',
    attachAnalyser: graph.attachAnalyser,
    detachAnalyser: graph.detach,
    opened: microphoneOpened.tell,
    complain,
    reportRendererError: report,
  });
  const voice = createVoiceLevels();
  const levels = createLevels({ graph, voice, isRecording: () => recorder.isRecording(), hudLevel: api.hudLevel });
  const waves = createWaves(graph.spectrum);
  const stage = createStage({
    setMicState(state) {
      waves.setWaveMode(state);
      micState.tell(state);
    },
    setHomeState: (next) => functions.setHomeState(next),
  });
  const handover = createHandover({
    api,
    stage,
    samples,
    pcm16k,
    dictationOptions: () => ({
      tone: choices.value('tone'),
      audience: choices.value('audience'),
      role: choices.value('role'),
      sourceLanguage: choices.value('source'),
      outputLanguage: choices.value('output'),
      private: settings().privateByDefault === true,
    }),
    handleDictationResult: home.handleDictationResult,
    voiceEnded: home.voiceEnded,
    complain,
    dictated: dictated.tell,
  });
  const recorder = createRecorder({
    api,
    microphone,
    graph,
    samples,
    levels,
    voice,
    stage,
    handover,
    settings,
    spokenLanguage,
    hasFocus: () => page.hasFocus(),
    voiceEnded: home.voiceEnded,
    complain,
    reportRendererError: report,
  });

  choices.onPick((list, value) => {
    const setting = saved.find(([name]) => name === list)?.[1];
    if (setting) account.saveSettings({ [setting]: value });
  });

  /** Nothing is missed: the subscriptions stand before the state is asked for. */
  async function boot(): Promise<void> {
    language.setPlatform(api.platform);
    navigator.mediaDevices.addEventListener('devicechange', microphone.dropStaleMic);
    activity.onScreenChange((onScreen) => (onScreen ? functions.startWaveLoop() : waves.stopWaveLoop()));
    wireMainEvents({
      api,
      page: functions,
      recorder,
      samples,
      activity,
      environment,
      text: language.text,
      restoreLastResult: home.restoreLastResult,
      syncMaximised: (yes) => page.body.classList.toggle('is-maximised', yes),
      syncFullScreen: (yes) => page.body.classList.toggle('is-fullscreen', yes),
    });
    functions.startWaveLoop();
    setTimeout(() => {
      graph.warmUp();
      microphone.warmUp();
    }, WARM_UP_MS);
    ask(() => api.localEarStatus()).then(samples.setLocalEar);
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
    environment,
    graph,
    handover,
    home,
    language,
    microphone,
    notices,
    panels,
    recorder,
    theme,
    waves,
    report,
    onMicState: micState.hear,
    onDictated: dictated.hear,
    onMicrophoneOpened: microphoneOpened.hear,
    oscillogram: (canvas: () => HTMLCanvasElement | null) => createOscillogram(canvas, graph.lstLevel),
  });
}
