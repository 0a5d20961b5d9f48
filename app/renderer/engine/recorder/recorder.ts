import type { MurvoBridge } from '../../../shared/channels';
import type { RecordingStart } from '../../../shared/dictation';
import type { PublicSettings } from '../../../shared/settings';
import type { TextKey } from '../../../texts';
import { createAnnouncer } from '../../kit/announcer';
import { ask } from '../../kit/ask';
import type { PutText } from '../../kit/caret';
import type { VoiceTarget } from '../home';
import type { createHandover } from './handover';
import type { Levels } from './levels';
import { type Microphone, micFailureKey } from './microphone';
import type { Samples } from './samples';
import {
  STOP_TAIL_MAX_MS,
  STOP_TAIL_MIN_MS,
  STOP_TAIL_MS,
  STOP_TAIL_SLICE_MS,
  STOP_TAIL_TICK_MS,
  type VoiceLevels,
} from './tail';
import type { Stage, Take } from './take';
import type { VoiceMeter } from './voice-meter';

export interface RecorderPorts {
  api: Pick<MurvoBridge, 'requestToggle' | 'recLive' | 'recEmpty' | 'liveStart' | 'liveChunk' | 'liveUp' | 'localUp'>;
  microphone: Pick<Microphone, 'holdMic' | 'ensureStream' | 'scheduleMicRelease' | 'noteRecorder' | 'isOpen'>;
  meter: Pick<VoiceMeter, 'attach' | 'detach' | 'micRms'>;
  samples: Pick<Samples, 'hearsLocally' | 'startLocalPcm'>;
  levels: Pick<Levels, 'startHudLevels' | 'stopHudLevels'>;
  voice: Omit<VoiceLevels, 'noteTailRms'>;
  stage: Pick<Stage, 'begins' | 'rest'>;
  handover: Pick<ReturnType<typeof createHandover>, 'finishStop'>;
  settings(): Partial<PublicSettings>;
  spokenLanguage(): string;
  textAtCaret(): PutText | null;
  voiceEnded(target: VoiceTarget): void;
  complain(key: TextKey): void;
  /** Somebody would miss what they have typed into the page. */
  isInUse(): boolean;
  reportRendererError(where: string, failure: unknown): void;
}

export type Recorder = ReturnType<typeof createRecorder>;

const LIVE_SLICE_MS = 250;
const MIME_TYPES = ['audio/webm;codecs=opus', 'audio/webm', 'audio/ogg;codecs=opus', 'audio/ogg'];

/** Empty: whatever the recorder likes. */
export const pickMimeType = () => MIME_TYPES.find((type) => MediaRecorder.isTypeSupported(type)) ?? '';

interface Attempt {
  cancelled: boolean;
  readonly serial: number;
  readonly voice: VoiceTarget | null;
  readonly startedInWindow: boolean;
  readonly putText: PutText | null;
}

/** Records on the main process's word. It alone knows the keys; the page alone has the microphone. */
export function createRecorder(ports: RecorderPorts) {
  const { api, microphone, meter, samples, stage } = ports;
  let liveSerial = 0;
  let current: Take | null = null;
  let pendingStart: Attempt | null = null;
  /** The main process still counts the take as open until its key is up. */
  let hasFailedToStart = false;
  let stopTail: { take: Take; timer: ReturnType<typeof setTimeout> } | null = null;
  let nextVoice: VoiceTarget | null = null;
  const voiceStopped = createAnnouncer<[target: VoiceTarget]>('voice recording stopped');

  const isRecording = () => current?.recorder.state === 'recording';
  const voiceRecording = () => nextVoice ?? pendingStart?.voice ?? current?.voice ?? null;

  function finish(take: Take | null, send: boolean) {
    if (take) meter.detach();
    ports.handover.finishStop(take, send).then(() => {
      if (current === take) current = null;
    });
  }

  /** A tail is finished once: whoever closes it takes it away first. */
  function closeTail(send: boolean) {
    const tail = stopTail;
    if (!tail) return;
    clearTimeout(tail.timer);
    stopTail = null;
    finish(tail.take, send);
  }

  function newTake(stream: MediaStream, { serial, voice, startedInWindow, putText }: Attempt, isLocal: boolean): Take {
    const mimeType = pickMimeType();
    const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : {});
    const live = ports.settings().liveDictation !== false && !isLocal;
    const pieces: Blob[] = [];
    let sending = Promise.resolve();
    recorder.ondataavailable = ({ data }) => {
      if (!data.size) return;
      pieces.push(data);
      // One after the other: reading a piece takes time, and their order is the recording.
      if (live) sending = sending.then(async () => api.liveChunk(serial, await data.arrayBuffer())).catch(() => {});
    };
    let end = () => {};
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    const take: Take = {
      serial,
      recorder,
      startedAt: performance.now(),
      pieces,
      live,
      voice,
      feed: null,
      ended,
      startedInWindow,
      putText,
      hasEnded: false,
      handedOver: false,
    };
    recorder.onstop = () => {
      take.hasEnded = true;
      end();
    };
    return take;
  }

  function begin(take: Take, marks: Record<string, number>) {
    const { recorder, startedAt, serial, live } = take;
    recorder.onstart = () => {
      ask(() => api.recLive({ ...marks, serial, recorder: performance.now() - startedAt }));
    };
    recorder.start(...(live ? [LIVE_SLICE_MS] : []));
    current = take;
    microphone.noteRecorder(recorder);
    if (live) {
      const options = { sourceLanguage: ports.spokenLanguage(), private: ports.settings().privateByDefault === true };
      ask(() => api.liveStart(serial, options));
    }
    ports.voice.forget();
    ports.levels.startHudLevels();
  }

  async function startCapture(sent: RecordingStart | null): Promise<void> {
    liveSerial = sent?.serial ?? liveSerial + 1;
    const startedInWindow = sent?.inWindow === true;
    const putText = startedInWindow && !nextVoice ? ports.textAtCaret() : null;
    const attempt: Attempt = { cancelled: false, serial: liveSerial, voice: nextVoice, startedInWindow, putText };
    nextVoice = null;
    pendingStart = attempt;
    hasFailedToStart = false;
    const pressedAt = performance.now();
    const marks = { told: sent ? Math.max(0, Date.now() - sent.at) : 0, opened: microphone.isOpen() ? 0 : 1 };

    try {
      microphone.holdMic();
      const stream = await microphone.ensureStream();
      if (attempt.cancelled) {
        console.info('startCapture: stopped before the microphone opened; nothing recorded');
        return;
      }
      pendingStart = null;
      closeTail(true);
      const isLocal = samples.hearsLocally();
      const take = newTake(stream, attempt, isLocal);
      begin(take, { ...marks, stream: performance.now() - pressedAt });
      // After the recorder: the first word waits for nothing else.
      meter.attach(stream);
      if (isLocal) take.feed = samples.startLocalPcm(take.serial, stream);
      stage.begins(take);
    } catch (failure) {
      ports.reportRendererError('startCapture', failure);
      // Whoever stopped it has answered already. And what records goes on, even when it could not be drawn.
      if (attempt.cancelled || current?.serial === attempt.serial) return;
      hasFailedToStart = true;
      stage.rest();
      const complaint = micFailureKey(failure);
      ports.complain(complaint);
      ask(() => api.recEmpty({ complaint, mayBeginAnew: !ports.isInUse() }));
      microphone.scheduleMicRelease();
      if (attempt.voice) ports.voiceEnded(attempt.voice);
    } finally {
      // A newer start may be waiting by now.
      if (pendingStart === attempt) pendingStart = null;
    }
  }

  /** The last word and the key-up come in one motion: the recorder listens on until the voice has been quiet. */
  function openTail(take: Take) {
    const { recorder, serial, live } = take;
    const requestData = () => {
      // A recorder that ended meanwhile has given everything.
      if (live && recorder.state === 'recording') recorder.requestData();
    };
    if (live) api.liveUp(serial);
    requestData();
    if (take.feed) api.localUp(serial);

    const threshold = ports.voice.tailVoiceThreshold();
    const startedAt = performance.now();
    let quiet = Math.min(ports.voice.quietBefore(threshold), STOP_TAIL_MS - STOP_TAIL_MIN_MS);
    let slicedAt = startedAt;

    const tick = () => {
      const now = performance.now();
      // A late look tells nothing of the time before it, in which somebody may have spoken.
      quiet = meter.micRms() > threshold ? 0 : quiet + STOP_TAIL_TICK_MS;
      const isOver = take.hasEnded || quiet >= STOP_TAIL_MS || now - startedAt >= STOP_TAIL_MAX_MS;
      if (isOver) return closeTail(true);
      if (now - slicedAt >= STOP_TAIL_SLICE_MS) {
        slicedAt = now;
        requestData();
      }
      stopTail = { take, timer: setTimeout(tick, STOP_TAIL_TICK_MS) };
    };
    stopTail = { take, timer: setTimeout(tick, STOP_TAIL_TICK_MS) };
  }

  function stopCapture(send: boolean): void {
    const waiting = pendingStart;
    const hadFailed = hasFailedToStart;
    pendingStart = null;
    hasFailedToStart = false;
    if (waiting) {
      waiting.cancelled = true;
      if (waiting.voice) ports.voiceEnded(waiting.voice);
    }
    if (send && current?.voice) voiceStopped.tell(current.voice);
    ports.levels.stopHudLevels();
    microphone.scheduleMicRelease();
    // A press that recorded nothing says so. A finished dictation whose tail is still open goes on.
    if (waiting) {
      if (send) finish(null, true);
    } else if (hadFailed) {
      // The person has read why.
      if (send) ask(() => api.recEmpty());
    } else if (stopTail) {
      if (!send) closeTail(false);
    } else if (send && current && isRecording()) openTail(current);
    else finish(current, send);
  }

  return {
    startCapture,
    stopCapture,
    isRecording,

    /** The main process waits for a recording that did not come. */
    rescue(): void {
      if (stopTail) {
        console.warn('rescue: the stop tail was still open - closed and sent now');
        closeTail(true);
      } else if (current && isRecording()) {
        console.warn('rescue: the recorder was still recording after the stop - stopped and sent now');
        finish(current, true);
      } else {
        console.warn(`rescue: nothing left to hand over (recorder ${current?.recorder.state ?? 'none'})`);
      }
    },

    /**
     * A press of a voice panel's button: starts a take whose text goes there, or ends the one that runs. From the press on
     * `voiceRecording` names the panel, until `home.onVoiceText` brings the text, or null when none comes.
     */
    async speakInto(target: VoiceTarget): Promise<void> {
      nextVoice = target;
      await ask(() => api.requestToggle());
      // A take that was started is told before the answer, and has taken the target along.
      if (nextVoice === null) return;
      nextVoice = null;
      if (voiceRecording() !== target) ports.voiceEnded(target);
    },
    /** The recording for a voice panel is over, whoever ended it, and its text is being written. */
    onVoiceStopped: voiceStopped.hear,
    /** The voice panel that the take under way is for. */
    voiceRecording,
    /** The text goes into a field on view, so the window stays where it is. */
    isForField: () => voiceRecording() !== null || current?.putText != null,
  };
}
