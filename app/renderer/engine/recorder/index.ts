import type { MurvoBridge } from '../../../shared/channels';
import type { PublicSettings } from '../../../shared/settings';
import type { TextKey } from '../../../texts';
import { createAnnouncer } from '../../kit/announcer';
import { textAtCaret } from '../../kit/caret';
import type { Choices } from '../choices';
import type { Home, HomeState } from '../home';
import type { Report } from '../report';
import { createHandover } from './handover';
import { createLevels } from './levels';
import { createMicrophone } from './microphone';
import { createRecorder } from './recorder';
import { createSamples, pcm16k } from './samples';
import { hearAll } from './sound';
import { createVoiceLevels } from './tail';
import { createStage } from './take';
import { createVoiceMeter } from './voice-meter';
import { createWaves } from './waves';

export interface RecordingPorts {
  api: MurvoBridge;
  choices: Pick<Choices, 'value'>;
  home: Pick<Home, 'handleDictationResult' | 'voiceEnded'>;
  settings(): Partial<PublicSettings>;
  refreshMicList(): Promise<void>;
  setHomeState(next: HomeState): void;
  complain(key: TextKey): void;
  isInUse(): boolean;
  reportRendererError: Report;
}

/** Everything that has to do with the microphone, joined. */
export function createRecording(ports: RecordingPorts) {
  const { api, choices, home, settings, complain, reportRendererError } = ports;
  const dictated = createAnnouncer('dictated');
  const microphoneOpened = createAnnouncer('microphone opened');
  const spokenLanguage = () => choices.value('source') || 'auto';

  const samples = createSamples({ api, hearAll, settings, spokenLanguage });
  const meter = createVoiceMeter();
  const waves = createWaves(meter.spectrum);
  const microphone = createMicrophone({
    devices: navigator.mediaDevices,
    platform: api.platform,
    preferredMicId: () => settings().preferredMicId ?? '',
    refreshMicList: ports.refreshMicList,
    opened: microphoneOpened.tell,
    complain,
    reportRendererError,
  });
  const voice = createVoiceLevels();
  const levels = createLevels({ meter, voice, isRecording: () => recorder.isRecording(), hudLevel: api.hudLevel });
  const stage = createStage({ setMicState: waves.setWaveMode, setHomeState: ports.setHomeState });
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
    meter,
    samples,
    levels,
    voice,
    stage,
    handover,
    settings,
    spokenLanguage,
    textAtCaret,
    voiceEnded: home.voiceEnded,
    complain,
    isInUse: ports.isInUse,
    reportRendererError,
  });

  return {
    meter,
    microphone,
    recorder,
    samples,
    waves,
    isDictating: stage.isBusy,
    /** Who heard the last dictation; none before the first. */
    lastEar: handover.lastEar,
    /** After each answer, whatever it was. */
    onDictated: dictated.hear,
    /** Devices have names from then on. */
    onMicrophoneOpened: microphoneOpened.hear,
    warmUp() {
      // The first list of devices takes much longer than all later ones, and the chosen one may have a new id.
      ports.refreshMicList();
    },
  };
}
