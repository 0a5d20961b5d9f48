/*
 * Loads a llama model inside the host process and gives it the `work` and `release` that a shelf
 * holds. The file is checked before the native library gets to see it. Options arrive as unknown
 * data from another process, so anything but a record counts as empty.
 */
import { open } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { reasonOf } from '../../core/errors';
import { isRecord } from '../../core/records';
import type { Held } from './shelf';

interface LlamaContext {
  completion(options: object, token: () => void): Promise<{ text: string }>;
  release(): Promise<unknown>;
}

interface LlamaLibrary {
  LlamaContext: {
    new (options: object, progress: () => void): LlamaContext;
    getBackendDevicesInfo(): string;
  };
}

/**
 * The package is chosen at run time by platform, processor and variant; whatever is not `vulkan`
 * gets the plain build.
 */
function libraryOf(variant: unknown): LlamaLibrary {
  const build = variant === 'vulkan' ? '-vulkan' : '';
  return createRequire(import.meta.url)(`@fugood/node-llama-${process.platform}-${process.arch}${build}`);
}

/** The library ends the process over anything else. */
async function checkFile(file: string): Promise<void> {
  const opened = await open(file);
  try {
    // A file shorter than four bytes fails too, since only the bytes that were read are compared.
    const { buffer, bytesRead } = await opened.read(Buffer.alloc(4), 0, 4, 0);
    if (buffer.toString('latin1', 0, bytesRead) !== 'GGUF') throw new Error('the model file is damaged');
  } finally {
    // Also after a failed check, or each damaged file would leave a handle open.
    await opened.close();
  }
}

export const llamaDevices = ({ variant }: Record<string, unknown>): unknown =>
  JSON.parse(libraryOf(variant).LlamaContext.getBackendDevicesInfo());

export async function loadLlama({ options, variant }: Record<string, unknown>): Promise<Held> {
  const chosen = isRecord(options) ? options : {};
  await checkFile(String(chosen.model));
  const { LlamaContext } = libraryOf(variant);
  // Both listeners have to be there.
  const context = new LlamaContext(chosen, () => {});
  return {
    // Answers with the text alone, whatever else the library tells.
    async work({ options: asked }) {
      try {
        const { text } = await context.completion(isRecord(asked) ? asked : {}, () => {});
        return { text };
      } catch (failure) {
        // The library can miss the end of one that was very quick, and would refuse every other for ever.
        if (reasonOf(failure) === 'Another completion is in progress') process.exit(1);
        // Other failures go back to the one who asked, and the model stays usable.
        throw failure;
      }
    },
    release: () => context.release(),
  };
}
