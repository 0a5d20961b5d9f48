import type { MurvoBridge } from '../../shared/channels';
import type { Refusal } from '../../shared/channels/define';
import type { ProfessionCatalogue } from '../../shared/words';
import { type Ask, NO_ANSWER } from './asking';
import { createTradeNames, type FindText } from './trade-names';
import { type Answer, createWhole } from './whole';

export interface ProfessionsPorts {
  api: Pick<MurvoBridge, 'getProfessions' | 'saveProfessions'>;
  ask: Ask;
  findText: FindText;
}

export type Professions = ReturnType<typeof createProfessions>;

/** Each save brings the whole catalogue back, so quick taps go out as one. */
const PROF_PUT_DELAY = 350;
const NOTHING: ProfessionCatalogue = { options: [], selected: '', selected_ids: [], max_selected: 1 };

type Ids = readonly string[];

interface Series {
  readonly steps: ((ids: Ids) => Ids)[];
  readonly due: Promise<void>;
  end(): void;
  timer?: ReturnType<typeof setTimeout>;
}

function newSeries(): Series {
  let end = () => {};
  const due = new Promise<void>((resolve) => {
    end = resolve;
  });
  return { steps: [], due, end: () => end() };
}

type Told = Awaited<ReturnType<MurvoBridge['getProfessions']>>;
function catalogueIn(answer: Told | null): Answer<ProfessionCatalogue> {
  if (!answer?.ok) return answer ?? NO_ANSWER;
  const { options, selected_ids: ids, max_selected: most } = answer.body;
  if (!Array.isArray(options)) return NO_ANSWER;
  const selected_ids = Array.isArray(ids) ? ids : [];
  return { ok: true, value: { ...NOTHING, options, selected_ids, max_selected: Number(most) || 1 } };
}

/**
 * The catalogue of professions, and those that the person works in.
 *
 * On arriving at a screen: `loadProfessions()`. A pick shows at once; several in a row are saved together, and a refusal brings
 * back what was picked before the first of them.
 */
export function createProfessions({ api, ask, findText }: ProfessionsPorts) {
  const catalogue = createWhole<ProfessionCatalogue>('professions', NOTHING, async () =>
    catalogueIn(await ask(() => api.getProfessions())),
  );
  const selectedIds = (): Ids => catalogue.value().selected_ids;
  let series: Series | null = null;

  /** Resolves with the first step of a series for all of them: one refusal is told once. */
  async function select(step: (ids: Ids) => Ids): Promise<Answer<ProfessionCatalogue>> {
    const begun = series;
    const mine = begun ?? newSeries();
    series = mine;
    mine.steps.push(step);
    clearTimeout(mine.timer);
    mine.timer = setTimeout(() => {
      series = null;
      mine.end();
    }, PROF_PUT_DELAY);
    if (begun) {
      catalogue.tell();
      return { ok: true, value: catalogue.value() };
    }
    return catalogue.change({
      due: mine.due,
      overwrites: true,
      apply(before) {
        const selected_ids = mine.steps.reduce((ids, next) => next(ids), before.selected_ids as Ids);
        return selected_ids.join() === before.selected_ids.join()
          ? before
          : { ...before, selected_ids: [...selected_ids] };
      },
      send: async ({ selected_ids }) => catalogueIn(await ask(() => api.saveProfessions(selected_ids))),
    });
  }

  return {
    ...createTradeNames(findText),
    options: () => catalogue.value().options,
    selectedIds,
    /** In the catalogue's order. */
    selected: () => catalogue.value().options.filter(({ id }) => selectedIds().includes(id)),
    isKnown: catalogue.isKnown,
    isRead: catalogue.isRead,
    isLoading: catalogue.isLoading,
    hasFailed: catalogue.hasFailed,
    onChange: catalogue.onChange,
    kept: catalogue.kept,
    restore: (options: ProfessionCatalogue['options']) => catalogue.restore({ ...NOTHING, options }),
    loadProfessions: catalogue.load,

    /** "most": the person has as many as one may have, and nothing changes. */
    async addProfession(id: string): Promise<{ ok: true; outcome: 'picked' | 'most' } | Refusal> {
      if (!selectedIds().includes(id) && selectedIds().length >= catalogue.value().max_selected) {
        return { ok: true, outcome: 'most' };
      }
      const answer = await select((ids) => (ids.includes(id) ? ids : [...ids, id]));
      return answer.ok ? { ok: true, outcome: 'picked' } : answer;
    },
    removeProfession: (id: string) => select((ids) => ids.filter((other) => other !== id)),
  };
}
