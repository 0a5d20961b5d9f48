import { createHelperProcess } from '../../core/helper-process';
import { isRecord } from '../../core/records';
import { RATE } from '../../shared/sound';
import type { Phonemes, PhonemesQuestion } from '../voices/phonemes';
import type { Verdict } from './second-thoughts';
import type { DetectorSettings, RecognizerFiles, Speech, Spoken, VoiceFiles } from './speech-toolkit';

export interface ModelHostPorts {
  /** Which models it is for, as log and process list name it. */
  name: string;
  /** The built `model-host.host.ts`. */
  script: string;
  log(line: string): void;
  /** Somebody waits for its answers: it yields to nobody. */
  isUrgent?: boolean;
}

export type ModelHost = ReturnType<typeof createModelHost>;

export interface BackendDevice {
  type?: string;
  deviceName?: string;
  maxMemorySize?: number;
}

/** In the library's own words. */
export interface LlamaOptions {
  model: string;
  n_ctx?: number;
  n_gpu_layers?: number;
  n_threads?: number;
}

export interface LlamaPrompt {
  prompt: string;
  n_predict: number;
  temperature: number;
  stop: readonly string[];
}

export interface WhisperHeard {
  text: string;
  /** The one that was heard. */
  language: string;
}

const DEADLINE_MS: Partial<Record<string, number>> = {
  'llama.load': 180_000,
  'whisper.load': 90_000,
  'llama.completion': 120_000,
  'whisper.transcribe': 45_000,
  'speech.recognize': 45_000,
  // A call has no lines meanwhile.
  'speech.detect': 5000,
  'llama.devices': 30_000,
};
const OTHER_DEADLINE_MS = 60_000;
/** The next model waits for it. */
const RELEASE_MS = 10_000;
const MS_A_SECOND_OF_SOUND = 4000;
/** Libraries keep much of what they took until their process ends. */
const EMPTY_MS = 5000;
const TROUBLE = /error|fail|out of memory/i;
const LONGEST_LINE = 300;

/** How long the host may work on a question before it counts as hung; 0: for ever. */
export function deadlineFor(op: string, details: { samples?: unknown } = {}): number {
  if (op === 'release') return RELEASE_MS;
  if (!/^(llama|whisper|speech)\./.test(op)) return 0;
  const told = Number(process.env.MURVO_MODEL_DEADLINE_MS);
  if (told > 0) return told;
  const { samples } = details;
  const count =
    samples instanceof Float32Array ? samples.length : ArrayBuffer.isView(samples) ? samples.byteLength / 2 : 0;
  return (DEADLINE_MS[op] ?? OTHER_DEADLINE_MS) + Math.round((count / RATE) * MS_A_SECOND_OF_SOUND);
}

/**
 * A process of its own for models of one kind, so that a fault of native code costs only them. It starts with the first
 * question and ends when it holds nothing any more. After `onExit` all its models are gone, and have to be loaded anew.
 */
export function createModelHost({ name, script, log, isUrgent = false }: ModelHostPorts) {
  const say = (line: string) => log(`model host «${name}»: ${line}`);
  /** Those that get what a voice has made before the whole is ready. */
  const parts = new Map<unknown, (samples: Float32Array) => void>();
  let lastPart = 0;
  /** Counts the processes: a handle means another model in the next one. */
  let run = 0;
  let held = 0;
  let asked = 0;
  let resting: NodeJS.Timeout | undefined;

  const helper = createHelperProcess({
    script,
    args: [name, isUrgent ? 'normal' : 'low'],
    limitMs: deadlineFor,
    told({ ready, pid, part, samples }) {
      if (ready === true) say(isUrgent ? `up (pid ${pid})` : `up (pid ${pid}, low priority)`);
      else if (samples instanceof Float32Array) parts.get(part)?.(samples);
    },
    wrote(line) {
      if (TROUBLE.test(line)) say(line.trim().slice(0, LONGEST_LINE));
    },
  });
  const forget = () => {
    run += 1;
    held = 0;
  };
  helper.onExit((reason, why) => {
    forget();
    say(reason === 'no answer' ? why : `stopped (${reason})`);
  });

  function stop(): void {
    clearTimeout(resting);
    forget();
    helper.stop();
  }

  async function call(op: string, details: object = {}): Promise<unknown> {
    clearTimeout(resting);
    asked += 1;
    try {
      return await helper.ask(op, details);
    } finally {
      asked -= 1;
      // The caller learns first what it holds.
      setImmediate(restSoon);
    }
  }

  function restSoon(): void {
    clearTimeout(resting);
    if (held > 0 || asked > 0 || !helper.running()) return;
    resting = setTimeout(() => {
      if (held === 0 && asked === 0) stop();
    }, EMPTY_MS).unref();
  }

  /** A model that the process holds now. */
  async function load(op: string, details: object) {
    const answer = await call(op, details);
    const { handle, sampleRate } = isRecord(answer) ? answer : {};
    const mine = run;
    let isHeld = true;
    held += 1;
    return {
      sampleRate: Number(sampleRate),
      /** False: its process has ended. */
      isThere: () => isHeld && mine === run,
      async work(job: string, question: object): Promise<unknown> {
        if (mine !== run) throw new Error('no such model here (it was let go)');
        return call(job, { ...question, handle });
      },
      /** Once it has done what it was asked for. */
      async release(): Promise<void> {
        if (!isHeld || mine !== run) return;
        isHeld = false;
        await call('release', { handle }).catch(() => {});
        if (mine === run) held -= 1;
      },
    };
  }

  return {
    whisper: {
      async initWhisper(options: { filePath: string; useGpu: boolean }, variant: 'vulkan' | 'default') {
        const { work, isThere, release } = await load('whisper.load', { options, variant });
        return {
          isThere,
          /** 16-bit samples. */
          async transcribeData(samples: Int16Array, chosen: object = {}): Promise<WhisperHeard> {
            const heard = await work('whisper.transcribe', { samples, options: chosen });
            const { result, language } = isRecord(heard) ? heard : {};
            return { text: String(result ?? ''), language: String(language ?? '') };
          },
          release,
        };
      },
    },
    llama: {
      async getBackendDevicesInfo(variant: 'vulkan' | 'default'): Promise<BackendDevice[]> {
        const devices = await call('llama.devices', { variant });
        return Array.isArray(devices) ? devices : [];
      },
      async loadModel(options: LlamaOptions, variant: 'vulkan' | 'default') {
        const { work, isThere, release } = await load('llama.load', { options, variant });
        return {
          isThere,
          async completion(chosen: LlamaPrompt): Promise<{ text: string }> {
            const answer = await work('llama.completion', { options: chosen });
            return { text: String(isRecord(answer) ? (answer.text ?? '') : '') };
          },
          release,
        };
      },
    },
    speech: {
      async loadRecognizer(files: RecognizerFiles) {
        const { work, isThere, release } = await load('speech.load', { files });
        return {
          isThere,
          recognize: async (samples: Float32Array) => String(await work('speech.recognize', { samples })),
          release,
        };
      },
      /** What a voice is handed that does not read its text itself. */
      phonemes: async (question: PhonemesQuestion) => (await call('speech.phonemes', { question })) as Phonemes,
      async loadVoice(files: VoiceFiles) {
        const { sampleRate, work, release } = await load('speech.voice', { files });
        return {
          sampleRate,
          /** `heard`: each clause, as soon as it is made. */
          async speak(speech: Speech, heard?: (samples: Float32Array) => void): Promise<Spoken> {
            const part = heard && ++lastPart;
            if (heard) parts.set(part, heard);
            try {
              return (await work('speech.speak', { speech, part })) as Spoken;
            } finally {
              parts.delete(part);
            }
          },
          release,
        };
      },
      async loadDetector(settings: DetectorSettings) {
        const { work, release } = await load('speech.detector', { settings });
        return {
          /** For each 512 samples. */
          detect: async (samples: Float32Array) => (await work('speech.detect', { samples })) as Verdict[],
          release,
        };
      },
    },
    onExit: helper.onExit,
    stop,
    running: helper.running,
  };
}
