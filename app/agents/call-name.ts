import { isRecord } from '../core/records';
import { WHITE } from '../shared/white-space';
import { MURVO_FORMS, SKIP_WORDS } from './call-name-forms';

/** The product's own agent, among the keys of the others. */
export const MURVO = 'murvo';

/** A dictation that opens with a call name. */
export interface CallNameMatch {
  /** The further agent's id, or "murvo" for the product's own. */
  key: string;
  /** What follows the name. */
  request: string;
  /** Nothing does. */
  lone: boolean;
}

interface Lists {
  murvo: ReadonlySet<string>;
  skip: ReadonlySet<string>;
  maxSkip: number;
}

export type CallNames = ReturnType<typeof createCallNames>;

const SHIPPED: Lists = { murvo: new Set(MURVO_FORMS), skip: new Set(SKIP_WORDS), maxSkip: 2 };

const WORDS = new RegExp(`[^${WHITE}]+`, 'g');
const LEAD = new RegExp(`^[${WHITE}\\p{P}]+`, 'u');
const TRAIL = new RegExp(`[${WHITE}]+$`);
/** From the first of them on a word is an ending: "Murvo's", "Murvo-ին". Their order counts. */
const CUT = ['-', '\u2010', '\u2011', "'", '’', 'ʼ', '`'];

/** The form in which words are compared. */
export function normalize(word: string): string {
  const plain = word
    .normalize('NFKD')
    .replace(/\p{Mn}/gu, '')
    .toLowerCase();
  const stem = CUT.reduce((left, mark) => (left.indexOf(mark) > 0 ? left.slice(0, left.indexOf(mark)) : left), plain);
  return stem.replace(/[^\p{L}\p{Nd}]/gu, '');
}

/** A dash or an emoji between blanks is none. */
const words = (text: string) =>
  Array.from(text.matchAll(WORDS), (found) => ({
    form: normalize(found[0]),
    end: found.index + found[0].length,
  })).filter(({ form }) => form);

export const nameWords = (name: string): string[] => words(name).map(({ form }) => form);

function requestAfter(text: string, end: number): string {
  const request = text.slice(end).replace(LEAD, '').replace(TRAIL, '');
  const [first = ''] = request;
  return first.toUpperCase() + request.slice(first.length);
}

const texts = (list: unknown[]) => list.filter((entry): entry is string => typeof entry === 'string' && entry !== '');

/**
 * Judges whether a dictation speaks to an agent. The service judges those that it hears itself, and both must come to the
 * same verdict on the same words.
 */
export function createCallNames() {
  let lists = SHIPPED;

  /** How many of the first words are the product's name: one, two that were heard apart, or none. */
  function murvoAt([first = '', second = '']: readonly string[]): 0 | 1 | 2 {
    if (lists.murvo.has(first)) return 1;
    return lists.murvo.has(first + second) ? 2 : 0;
  }

  return {
    /** `extras`: what the person calls their further agents, by their ids. */
    addressed(text: string, extras: ReadonlyMap<string, string> = new Map()): CallNameMatch | null {
      const heard = words(text);
      const forms = heard.map(({ form }) => form);
      const others = Array.from(extras, ([key, name]) => ({ key, name: nameWords(name) }));
      const match = (key: string, last: number): CallNameMatch => {
        const request = requestAfter(text, heard[last]?.end ?? text.length);
        return { key, request, lone: request === '' };
      };

      for (let start = 0; start <= lists.maxSkip && start < forms.length; start++) {
        if (start > 0 && !lists.skip.has(forms[start - 1] ?? '')) return null;
        const head = forms.slice(start);
        const length = murvoAt(head);
        if (length > 0) return match(MURVO, start + length - 1);
        const other = others.find(({ name }) => name.length > 0 && name.every((word, index) => word === head[index]));
        if (other) return match(other.key, start + other.name.length - 1);
      }
      return null;
    },

    /** As a further agent's call name it would be taken for the product's own. */
    isMurvo(name: string): boolean {
      const [first = '', ...rest] = nameWords(name);
      return lists.murvo.has(first) || lists.murvo.has([first, ...rest].join(''));
    },

    /** Takes the service's lists in place of those in force; false when they are none. */
    setServed(served: unknown): boolean {
      if (!isRecord(served) || !Array.isArray(served.murvo) || !Array.isArray(served.skip)) return false;
      const murvo = new Set(texts(served.murvo));
      if (murvo.size === 0) return false;
      const most = Number.isInteger(served.max_skip) ? Number(served.max_skip) : -1;
      lists = { murvo, skip: new Set(texts(served.skip)), maxSkip: most < 0 ? SHIPPED.maxSkip : most };
      return true;
    },
    resetServed(): void {
      lists = SHIPPED;
    },
  };
}
