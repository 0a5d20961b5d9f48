import { NO_TRANSLATION } from '../core/constants';
import { FormData } from './http-client';

export interface DictateParams {
  isPrivate?: boolean;
  tone?: string;
  audience?: string;
  role?: string;
  sourceLanguage?: string;
  outputLanguage?: string;
  /** Offers the dictation to the agents; sent as it is, in its order. */
  agent?: Readonly<Record<string, string>> | null;
}

/** The fields beside the recording, in the order they are sent. */
export function dictateFields(params: DictateParams): Record<string, string> {
  const { isPrivate, tone, audience, role, sourceLanguage, outputLanguage, agent } = params;
  return {
    private: isPrivate === true ? 'true' : 'false',
    tone: tone || 'none',
    audience: audience || 'none',
    ...(role && { role }),
    // The service reads a missing one as Armenian, not as detection.
    source_language: sourceLanguage || 'auto',
    ...(outputLanguage && outputLanguage !== NO_TRANSLATION && { output_language: outputLanguage }),
    ...agent,
  };
}

export interface FilePart {
  bytes: Uint8Array;
  name: string;
  mime: string;
}

/** A multipart form; the service reads the parts in this order. */
export function formOf(parts: Readonly<Record<string, string | FilePart>>): FormData {
  const form = new FormData();
  for (const [name, part] of Object.entries(parts)) {
    if (typeof part === 'string') form.append(name, part);
    else form.append(name, new Blob([part.bytes], { type: part.mime }), part.name);
  }
  return form;
}
