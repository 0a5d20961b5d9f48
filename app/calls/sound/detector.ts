import { existsSync } from 'node:fs';
import { reasonOf } from '../../core/errors';
import { createModelHost } from '../../models/hosts/model-host';
import type { Verdict } from '../../models/hosts/second-thoughts';
import type { Detector } from '../hearing/judge';

export interface DetectorsPorts {
  /** The built `model-host.host.ts`. */
  script: string;
  /** "silero_vad.onnx", which lies in `bundled/`. */
  model: string;
  log(line: string): void;
}

const USUAL_THRESHOLD = 0.5;

/** Detectors of speech, one for each source of sound. All of them run in a process of their own. */
export function createDetectors({ script, model, log }: DetectorsPorts) {
  const say = (line: string) => log(`calls vad: ${line}`);
  const host = createModelHost({ name: 'detector', script, log, isUrgent: true });
  const load = () => {
    const threshold = Number(process.env.MURVO_VAD_THRESHOLD) || USUAL_THRESHOLD;
    return host.speech.loadDetector({ model, threshold });
  };

  return {
    /** Null without its model. It is loaded with the first sound. */
    create(): Detector | null {
      if (!existsSync(model)) {
        say(`no model at ${model}`);
        return null;
      }
      let loaded: ReturnType<typeof load> | null = null;

      async function hear(samples: Float32Array): Promise<Verdict[]> {
        loaded ??= load();
        const { detect } = await loaded;
        return detect(samples);
      }

      async function hearAgain(samples: Float32Array): Promise<Verdict[]> {
        loaded = null;
        try {
          return await hear(samples);
        } catch (failure) {
          say(`could not start (${reasonOf(failure)})`);
          throw failure;
        }
      }

      return {
        // Its process may have died with the sound in hand.
        accept: (samples) => hear(samples).catch(() => hearAgain(samples)),
        async rest() {
          const resting = loaded;
          loaded = null;
          const detector = await resting?.catch(() => null);
          await detector?.release();
        },
      };
    },
    stop: host.stop,
  };
}
