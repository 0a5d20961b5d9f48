import { hid } from './journal';
import { createKeptHere, type KeptHerePorts } from './kept-here';

const MOST = 500;
/** Of words that nobody here knows. */
const UNKNOWN = '';

/** Enough to tell two texts of one dictation apart, without a second copy of what was said. */
function digestOf(text: string): string {
  let sum = 0x811c9dc5;
  for (const unit of new TextEncoder().encode(text)) sum = Math.imul(sum ^ unit, 0x01000193);
  return `${text.length}.${sum >>> 0}`;
}

/** What the service's voice message of a dictation says. Its text may have been corrected since, here or elsewhere. */
export function createVoicedTexts(ports: KeptHerePorts) {
  const { read, write } = createKeptHere<[id: string, digest: string][]>('voiced', [], ports);
  const find = (id: string) => read().find(([known]) => known === hid(id))?.[1];
  const keep = (id: string, digest: string) =>
    write([[hid(id), digest] as [string, string], ...read().filter(([known]) => known !== hid(id))].slice(0, MOST));

  return {
    voiced: (id: string, text: string) => keep(id, digestOf(text)),
    corrected: (id: string) => void (find(id) ?? keep(id, UNKNOWN)),
    /** Undefined: no message of it was made or corrected here. */
    says(id: string, text: string): boolean | undefined {
      const digest = find(id);
      return digest === undefined ? undefined : digest === digestOf(text);
    },
  };
}
