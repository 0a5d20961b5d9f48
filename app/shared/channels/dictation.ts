import type {
  DictateReply,
  DictationOptions,
  LiveOptions,
  LocalDictationOptions,
  LocalOptions,
  MicrophoneMissed,
  RecordingMarks,
} from '../dictation';
import { answers, type Bytes, oneWay, type Reply, request } from './define';

export const dictationMethods = {
  requestToggle: request('request-toggle', () => undefined, answers<Reply<{ recording?: boolean }>>()),
  requestAbort: request('request-abort', () => undefined, answers<Reply>()),
  recEmpty: request('rec-empty', (missed?: MicrophoneMissed) => missed ?? null, answers<Reply>()),
  /** Something else than a dictation has found no microphone, and the page may begin anew. */
  micMissed: request('mic-missed', () => undefined, answers<Reply>()),
  recLive: request('rec-live', (marks?: RecordingMarks) => marks ?? null, answers<Reply>()),
  hudLevel: oneWay('hud-level', (bars: number[]) => bars),
  dictate: request('dictate', (audio: Bytes, opts?: DictationOptions) => ({ audio, ...opts }), answers<DictateReply>()),
  liveStart: request('live-start', (serial: number, opts?: LiveOptions) => ({ serial, ...opts }), answers<Reply>()),
  liveChunk: oneWay('live-chunk', (serial: number, audio: Bytes) => ({ serial, audio })),
  liveUp: oneWay('live-up', (serial: number) => ({ serial })),
  liveCancel: request('live-cancel', (serial: number) => ({ serial }), answers<Reply>()),
  dictateLocal: request(
    'dictate-local',
    (pcm: Bytes | null, audio: Bytes | null, opts?: LocalDictationOptions) => ({ pcm, audio, ...opts }),
    answers<DictateReply>(),
  ),
  localStart: request('local-start', (serial: number, opts?: LocalOptions) => ({ serial, ...opts }), answers<Reply>()),
  localChunk: oneWay('local-chunk', (serial: number, pcm: Bytes) => ({ serial, pcm })),
  localUp: oneWay('local-up', (serial: number) => ({ serial })),
  localAudio: oneWay('local-audio', (serial: number, audio: Bytes | null) => ({ serial, audio })),
  localCancel: request('local-cancel', (serial: number) => ({ serial }), answers<Reply>()),
};
