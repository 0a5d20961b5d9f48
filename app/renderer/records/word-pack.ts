import type { MurvoBridge } from '../../shared/channels';
import { createAnnouncer } from '../kit/announcer';
import { latest } from '../kit/latest';
import { type Ask, NO_ANSWER } from './asking';
import { fold } from './dictionary';
import { createLists } from './lists';
import { createTurns } from './turns';

export interface WordPacksPorts {
  api: Pick<MurvoBridge, 'professionTerms' | 'setProfessionTermExcluded'>;
  ask: Ask;
}

export type WordPacks = ReturnType<typeof createWordPacks>;
export type OpenPack = ReturnType<WordPacks['openPack']>;

const TERMS_PAGE = 200;
const SEARCH_DEBOUNCE = 300;

/** A pack is read in the language that somebody dictates in; rules like "auto", and codes without packs, are passed over. */
export const packLang = (spoken: string, written: string, uiLang: string) =>
  [spoken, written]
    .map((code) => code.split('-')[0]?.trim().toLowerCase() ?? '')
    .find((code) => /^[a-z]{2}$/.test(code)) ?? uiLang;

/**
 * The words that Murvo knows for a profession. `openPack` begins to read one; it says at each `onChange` that there is more to
 * draw, and ends with `close`. A word that is struck out is so for every profession, at once; a refusal brings back that word alone.
 */
export function createWordPacks({ api, ask }: WordPacksPorts) {
  const lists = createLists<string>();
  const struck = lists.createList();
  const inTurn = createTurns();
  const changed = createAnnouncer('struck words');

  const isStruck = (term: string) => struck.items()?.includes(fold(term)) ?? false;
  const takeStruck = (words: readonly string[], asked: number) => struck.take(words.map(fold), asked);

  return {
    isStruck,
    async toggleExcluded(term: string): ReturnType<MurvoBridge['setProfessionTermExcluded']> {
      const [word, excluded] = [fold(term), !isStruck(term)];
      const strike = lists.change(word, (words) => [
        ...words.filter((other) => other !== word),
        ...(excluded ? [word] : []),
      ]);
      changed.tell();
      return inTurn(word, async () => {
        const asked = lists.now();
        const answer = await ask(() => api.setProfessionTermExcluded(term, excluded));
        if (answer?.ok) {
          strike.done();
          if (answer.body.excluded) takeStruck(answer.body.excluded, asked);
        } else strike.takeBack();
        changed.tell();
        const nothing = { terms: [], total: 0, excluded: [] };
        return answer ?? { ...NO_ANSWER, ...nothing, body: nothing };
      });
    },

    /** The language stays for as long as it is open: pages of two lists would not fit together. */
    openPack(id: string, lang: string) {
      const turn = latest();
      const packChanged = createAnnouncer('word pack');
      const endStrikes = changed.hear(packChanged.tell);
      let query = '';
      let terms: readonly string[] = [];
      let total = 0;
      let packTotal: number | null = null;
      let state: 'loading' | 'there' | 'failed' = 'loading';
      let timer: ReturnType<typeof setTimeout> | undefined;

      async function load(isNew: boolean) {
        const isNewest = turn();
        if (isNew) terms = [];
        state = 'loading';
        packChanged.tell();
        const [asked, q] = [lists.now(), query];
        const page = { id, q, lang, offset: terms.length, limit: TERMS_PAGE };
        const answer = await ask(() => api.professionTerms(page));
        if (!isNewest()) return;
        const body = answer?.ok && answer.body.terms ? answer.body : null;
        if (body?.terms) {
          terms = [...terms, ...body.terms.map(String)];
          total = Number(body.total) || 0;
          if (!q) packTotal = total;
          takeStruck(body.excluded ?? [], asked);
        }
        state = body || (answer && !answer.ok && answer.status === 401) ? 'there' : 'failed';
        packChanged.tell();
      }

      load(true);
      return {
        terms: () => terms,
        /** How many match what is searched for. */
        total: () => total,
        /** The size of the whole pack. */
        packTotal: () => packTotal ?? total,
        state: () => state,
        onChange: packChanged.hear,
        /** The service searches: the window has only a few pages of the pack. */
        setQuery(text: string) {
          clearTimeout(timer);
          timer = setTimeout(() => {
            query = text.trim();
            load(true);
          }, SEARCH_DEBOUNCE);
        },
        more: () => load(false),
        retry: () => load(true),
        close() {
          turn();
          clearTimeout(timer);
          endStrikes();
        },
      };
    },
  };
}
