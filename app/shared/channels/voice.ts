import { type Answer, answers, type Bytes, type Options, oneWay, request } from './define';

export const voiceMethods = {
  voiceStatus: request('voice-status', () => undefined, answers<Answer>()),
  voiceCatalogue: request('voice-catalogue', () => undefined, answers<Answer>()),
  voiceSelect: request('voice-select', (id: string) => ({ id }), answers<Answer>()),
  voiceEnroll: request('voice-enroll', (audio: Bytes, language: string) => ({ audio, language }), answers<Answer>()),
  voiceDelete: request('voice-delete', () => undefined, answers<Answer>()),
  voiceForget: request('voice-forget', () => undefined, answers<Answer>()),
  voiceSay: request('voice-say', (text: string, opts?: Options) => ({ text, ...opts }), answers<Answer>()),
  voiceAudio: request('voice-audio', (historyId: string) => ({ historyId }), answers<Answer>()),
  voiceCopy: request('voice-copy', (file: string) => ({ file }), answers<Answer>()),
  voiceSave: request('voice-save', (file: string) => ({ file }), answers<Answer>()),
  dragFile: oneWay('drag-file', (file: string) => file),
};
