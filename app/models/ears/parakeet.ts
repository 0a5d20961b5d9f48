/*
 * Loads a recognizer from the model files in one folder and wraps it as an ear. One run over
 * silence comes before the ear is handed out, and a failure of that run is swallowed, so it does
 * not spoil the load.
 */
import path from 'node:path';
import type { ModelHost } from '../hosts/model-host';

const SILENCE = new Float32Array(8000);

export async function loadParakeetEar(folder: string, threads: number, { speech }: Pick<ModelHost, 'speech'>) {
  const file = (name: string) => path.join(folder, name);
  const recognizer = await speech.loadRecognizer({
    encoder: file('encoder.int8.onnx'),
    decoder: file('decoder.int8.onnx'),
    joiner: file('joiner.int8.onnx'),
    tokens: file('tokens.txt'),
    threads,
  });
  // The first time takes three times as long, and the person is still talking.
  await recognizer.recognize(SILENCE).catch(() => {});
  return {
    isThere: recognizer.isThere,
    release: recognizer.release,
    // The recognizer answers with text alone, so `lang` stays out of the result.
    hear: async (samples: Float32Array): Promise<{ text: string; lang?: string }> => ({
      text: (await recognizer.recognize(samples)).trim(),
    }),
  };
}
