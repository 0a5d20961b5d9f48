import { createHash } from 'node:crypto';
import type { Catalogue, CatalogueEntry } from '../../app/models/catalogue';
import { llamaModel } from './llama';
import { parakeetModel } from './onnx';
import { whisperModel } from './whisper';

/** Small models in the places of the real ones: each says the same words whatever it hears. */
export function scriptedModels() {
  return {
    fast: parakeetModel(),
    exact: { 'exact.bin': whisperModel() },
    max: { 'max.bin': whisperModel([' guten', ' Tag.'], 'de') },
    translate: { 'translate.gguf': llamaModel() },
  };
}

/** `base`: the address that their files lie under. */
export function catalogueOf(models: ReturnType<typeof scriptedModels>, base: string): Catalogue {
  const entry = (id: string, engine: string, files: Record<string, Buffer>): CatalogueEntry => ({
    id,
    engine,
    gpu: engine !== 'sherpa',
    base,
    files: Object.entries(files).map(([name, content]) => ({
      name,
      bytes: content.length,
      sha256: createHash('sha256').update(content).digest('hex'),
    })),
    languages: engine === 'sherpa' ? ['en', 'de', 'ru'] : null,
  });
  return {
    fast: entry('scripted-parakeet', 'sherpa', models.fast),
    exact: entry('scripted-whisper', 'whisper', models.exact),
    max: entry('scripted-whisper-max', 'whisper', models.max),
    translate: entry('scripted-llama', 'llama', models.translate),
  };
}
