import { type LanguageRow, MURVO_SPEAK, MURVO_WRITE } from '../../../shared/languages';
import type { ChoiceList } from '../../engine/choices';
import type { Join } from '../u2';

/** What shapes a dictation, and the engine's list that holds the choice. */
export const DIMS = {
  who: 'audience',
  tone: 'tone',
  role: 'role',
  lang: 'output',
  model: 'model',
  speak: 'source',
} as const satisfies Record<string, ChoiceList>;

export type Dim = keyof typeof DIMS;

/** Besides the empty value: what counts as not chosen. */
const UNSET: Partial<Record<Dim, string>> = { who: 'none', tone: 'none', lang: 'same' };

export interface DimOption {
  value: string;
  label: string;
}

declare module '../u2' {
  interface U2 {
    dimVal(dim: Dim): string;
    dimSet(dim: Dim): boolean;
    dimLabel(dim: Dim): string;
    dimOptions(dim: Dim): DimOption[];
    /** A choice made by the person: the next dictation is sent with it. */
    pickDim(dim: Dim, value: string): void;
    speakName(): string;
    writeName(): string;
    /** The model that writes. */
    famName(): string;
  }
}

export const nativeName = (table: readonly LanguageRow[], code: string) =>
  table.find(([known]) => known === code)?.[2] ?? code;

type Given = 'dimVal' | 'dimSet' | 'dimLabel' | 'dimOptions' | 'pickDim' | 'speakName' | 'writeName' | 'famName';

export const joinDims: Join<Given> = ({ engine: { choices, labels }, tr }) => {
  const dimVal = (dim: Dim) => choices.value(DIMS[dim]);
  const dimSet = (dim: Dim) => dimVal(dim) !== '' && dimVal(dim) !== UNSET[dim];
  const dimLabel = (dim: Dim) => labels.choiceLabel(DIMS[dim]);
  return {
    dimVal,
    dimSet,
    dimLabel,
    dimOptions: (dim) =>
      choices.rows(DIMS[dim]).map((row) => ({ value: row.value, label: labels.optionLabel(DIMS[dim], row) })),
    pickDim: (dim, value) => choices.setPick(DIMS[dim], value),
    speakName: () => (['', 'auto'].includes(dimVal('speak')) ? tr('Авто') : nativeName(MURVO_SPEAK, dimVal('speak'))),
    writeName: () => (dimSet('lang') ? nativeName(MURVO_WRITE, dimVal('lang')) : tr('Как сказано')),
    famName: () => dimLabel('model') || 'Auto',
  };
};
