/*
 * Loads a native whisper library and wraps one context of it as a model for the shelf. Each
 * question passes through a check of its language and a copy of its samples before the library
 * sees it, and of the answer only three fields go back.
 */
import { createRequire } from 'node:module';
import { isRecord } from '../../core/records';
import type { Held } from './shelf';

interface WhisperContext {
  transcribeData(samples: ArrayBuffer, options: object): { promise: Promise<Record<string, unknown>> };
  release(): Promise<unknown>;
}

interface WhisperLibrary {
  WhisperContext: new (options: object) => PromiseLike<WhisperContext | null>;
}

/** The library ends the process when it is asked for any other. */
const LANGUAGES = new Set(
  (
    'en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi he uk el ms cs ro da hu ta no th ur hr bg lt la mi ml ' +
    'cy sk te fa lv bn sr az sl kn et mk br eu is hy ne mn bs kk sq sw gl mr pa si km sn yo so af oc ka be tg sd gu am ' +
    'yi lo uz fo ht ps tk nn mt sa lb my bo tl mg as tt haw ln ha ba jw su yue'
  ).split(' '),
);

/** Its own names for languages that others know by another code. */
const ALIASES: Partial<Record<string, string>> = { jv: 'jw', hye: 'hy' };

/**
 * The whole code has to match: "hye" turns into "hy" and is kept, while "en-GB" is not in the list
 * and becomes "auto".
 */
function languageOf(code: unknown): string {
  const language = ALIASES[String(code)] ?? String(code);
  return LANGUAGES.has(language) ? language : 'auto';
}

/** The library reads nothing but a buffer of its own. */
function bytesOf(samples: unknown): ArrayBuffer {
  // A view may cover only part of its buffer, so exactly its bytes are copied out. Anything that
  // is no view becomes an empty buffer.
  return ArrayBuffer.isView(samples)
    ? new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength).slice().buffer
    : new ArrayBuffer(0);
}

const packageOf = (variant: unknown) =>
  `@fugood/node-whisper-${process.platform}-${process.arch}${variant === 'vulkan' ? '-vulkan' : ''}`;

export async function loadWhisper({ options, variant }: Record<string, unknown>): Promise<Held> {
  const library: WhisperLibrary = createRequire(import.meta.url)(packageOf(variant));
  const context = await new library.WhisperContext(isRecord(options) ? options : {});
  if (!context) throw new Error('whisper.cpp could not start');
  return {
    async work({ samples, options: chosen }) {
      const asked = isRecord(chosen) ? chosen : {};
      const language = languageOf(asked.language);
      // The checked language comes after the spread, or the one asked for would replace it.
      const heard = await context.transcribeData(bytesOf(samples), { ...asked, language }).promise;
      return { result: heard.result, language: heard.language, segments: heard.segments };
    },
    release: () => context.release(),
  };
}
