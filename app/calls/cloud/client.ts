import { isRecord } from '../../core/records';
import type { Method, RequestOptions } from '../../service/api-request';
import { type FilePart, formOf } from '../../service/dictation-form';
import type { SoundHead, SoundWish } from '../../service/sound-stream';
import { joinSamples } from '../samples';
import type { CloudClient, CloudPiece, SaidHow } from '../session/parts';
import { createBlocks } from './blocks';
import { floatFromWav, louder, USUAL_RATE, wavFromFloat } from './wave';

export interface CloudClientPorts {
  request(method: Method, path: string, options: Omit<RequestOptions, 'token'>): Promise<unknown>;
  stream(path: string, wish: SoundWish): Promise<SoundHead>;
}

const PIECE = '/v1/calls/cloud/piece';
const VOICE = '/v1/calls/cloud/voice';
const ANSWER_MS = 15_000;
const SOUND_MS = 20_000;
const CONTEXT_LINES = 3;
const NEWLINE = 10;

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const numberOf = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);

/** What is missing reads as nothing. */
function pieceIn(answer: unknown, ms: number): CloudPiece {
  const { text, lang, translation, ms: serverMs } = isRecord(answer) ? answer : {};
  return {
    text: textOf(text),
    lang: textOf(lang),
    translation: textOf(translation),
    ms,
    serverMs: numberOf(serverMs, 0),
  };
}

function jsonIn(bytes: Buffer): Record<string, unknown> {
  try {
    const answer: unknown = JSON.parse(bytes.toString());
    return isRecord(answer) ? answer : {};
  } catch {
    return {};
  }
}

const speedField = (speed = 0) => speed > 0 && { speed: String(Number(speed.toFixed(2))) };

function pieceFields(
  samples: Float32Array,
  from: string,
  to: string,
  context: readonly string[],
  said?: SaidHow,
): Record<string, string | FilePart> {
  return {
    audio: { bytes: wavFromFloat(louder(samples)), name: 'piece.wav', mime: 'audio/wav' },
    from: from || 'auto',
    to,
    context: JSON.stringify(context.slice(-CONTEXT_LINES)),
    ...(said && { said: '1', tone: said.tone || 'none', audience: said.audience || 'none' }),
  };
}

type VoicedListeners = Omit<Parameters<CloudClient['pieceVoiced']>[5], 'speed'>;

/** A line of JSON with the sound right behind it; or JSON alone, from a service that voices none. */
function createVoicedAnswer({ onPiece, onChunk }: VoicedListeners) {
  const began = Date.now();
  let line: Buffer = Buffer.alloc(0);
  let answer: Record<string, unknown> | null = null;
  let piece = pieceIn(null, 0);
  let firstMs = 0;
  const blocks = createBlocks((samples) => {
    firstMs ||= Date.now() - began;
    onChunk?.(samples, numberOf(answer?.rate, USUAL_RATE), { stream: true, speed: numberOf(answer?.speed, 1) });
  });

  function tell(json: Buffer): void {
    answer = jsonIn(json);
    piece = pieceIn(answer, Date.now() - began);
    const { text, lang, translation } = piece;
    onPiece?.({ text, lang, translation, voiced: answer.voice === true });
  }

  return {
    add(bytes: Buffer, { type }: SoundHead): void {
      let sound = bytes;
      if (!answer) {
        line = Buffer.concat([line, bytes]);
        const end = type.includes('x-murvo-piece') ? line.indexOf(NEWLINE) : -1;
        if (end < 0) return;
        tell(line.subarray(0, end));
        sound = line.subarray(end + 1);
      }
      if (answer?.voice === true) blocks.add(sound);
    },
    hasSound: blocks.hasBegun,
    end() {
      if (!answer) tell(line);
      blocks.end();
      return { ...piece, voiced: blocks.hasBegun(), firstMs, why: textOf(answer?.why) };
    },
  };
}

/** The service as the ear, the translator and the voice of calls. */
export const createCloudClient = ({ request, stream }: CloudClientPorts): CloudClient => ({
  async piece(...piece) {
    const began = Date.now();
    const answer = await request('POST', PIECE, { form: formOf(pieceFields(...piece)), timeoutMs: ANSWER_MS });
    return pieceIn(answer, Date.now() - began);
  },

  async pieceVoiced(samples, from, to, context, said, { speed, ...listeners }) {
    const form = formOf({ ...pieceFields(samples, from, to, context, said), voice: '1', ...speedField(speed) });
    const answer = createVoicedAnswer(listeners);
    try {
      await stream(PIECE, { form, timeoutMs: SOUND_MS, heard: answer.add });
    } catch (failure) {
      // What was said stays said, and its words are known.
      if (!answer.hasSound()) throw failure;
    }
    return answer.end();
  },

  async voice(text, lang, { speed, onChunk }) {
    const began = Date.now();
    const form = formOf({ text, lang: lang || 'en', ...speedField(speed), ...(onChunk && { stream: '1' }) });
    const whole: Buffer[] = [];
    const parts: Float32Array[] = [];
    let firstMs: number | null = null;
    let making = { rate: 0, speed: 1 };
    const blocks = createBlocks((samples) => {
      firstMs ??= Date.now() - began;
      parts.push(samples);
      onChunk?.(samples, making.rate, { stream: true, speed: making.speed });
    });
    const head = await stream(VOICE, {
      form,
      timeoutMs: onChunk ? SOUND_MS : ANSWER_MS,
      heard(bytes, told) {
        making = told;
        if (told.type.includes('audio/l16')) blocks.add(bytes);
        else whole.push(bytes);
      },
    });
    blocks.end();
    const ms = firstMs ?? Date.now() - began;
    if (parts.length > 0) return { samples: joinSamples(parts), sampleRate: head.rate, speed: head.speed, ms };
    const wave = floatFromWav(Buffer.concat(whole));
    if (wave.samples.length > 0) onChunk?.(wave.samples, wave.sampleRate, { speed: head.speed });
    return { ...wave, speed: head.speed, ms };
  },
});
