import type { OwnVoiceStatus, VoiceCatalogue, VoiceClip, VoiceSayOptions } from '../voice';
import { answers, type Bytes, type Outcome, oneWay, request } from './define';

/** A failure's `status` is a number; a success brings the clone's record under the same name. */
type OwnVoice = Outcome<{ status: OwnVoiceStatus }>;

export const voiceMethods = {
  voiceStatus: request('voice-status', () => undefined, answers<OwnVoiceStatus | null>()),
  voiceCatalogue: request('voice-catalogue', () => undefined, answers<VoiceCatalogue | null>()),
  voiceSelect: request('voice-select', (id: string) => ({ id }), answers<Outcome<{ catalogue: VoiceCatalogue }>>()),
  voiceEnroll: request(
    'voice-enroll',
    (audio: Bytes, language?: string | null) => ({ audio, language }),
    answers<OwnVoice>(),
  ),
  voiceDelete: request('voice-delete', () => undefined, answers<OwnVoice>()),
  /** All that was learned about how the person writes. */
  voiceForget: request('voice-forget', () => undefined, answers<Outcome>()),
  voiceSay: request('voice-say', (text: string, opts?: VoiceSayOptions) => ({ text, ...opts }), answers<VoiceClip>()),
  voiceAudio: request('voice-audio', (historyId: string) => ({ historyId }), answers<VoiceClip>()),
  voiceCopy: request('voice-copy', (file: string) => ({ file }), answers<VoiceClip>()),
  voiceSave: request('voice-save', (file: string) => ({ file }), answers<VoiceClip>()),
  dragFile: oneWay('drag-file', (file: string) => file),
};
