import { AUDIENCES, TONES } from '../../shared/choices';
import { type LanguageRow, MURVO_SPEAK, MURVO_WRITE } from '../../shared/languages';
import type { PublicSettings } from '../../shared/settings';
import { createAnnouncer } from '../kit/announcer';

/** What every dictation is sent with: six lists, each with one value. */
export type ChoiceList = 'source' | 'output' | 'tone' | 'audience' | 'role' | 'model';

export interface ChoiceRow {
  value: string;
  /** Empty where the interface words it itself. */
  label: string;
  flag?: string;
}

export type Choices = ReturnType<typeof createChoices>;

/** The setting that a pick becomes the default of. The model is kept by the service. */
export const CHOICE_SETTINGS = {
  source: 'sourceLanguage',
  output: 'defaultOutputLanguage',
  tone: 'defaultTone',
  audience: 'defaultAudience',
  role: 'defaultRole',
} as const satisfies Partial<Record<ChoiceList, keyof PublicSettings>>;

export type SavedChoice = keyof typeof CHOICE_SETTINGS;

const plain = (values: readonly string[]): ChoiceRow[] => values.map((value) => ({ value, label: '' }));
/** The rule rows ("detect", "as spoken") have no flag, and no name of their own. */
export const languageChoices = (table: readonly LanguageRow[]): ChoiceRow[] =>
  table.map(([value, , native, flag]) => (flag ? { value, label: native, flag } : { value, label: '' }));

/** Stands for a role or a person whose name the service has not told yet. */
const PROVISIONAL_LABEL = '…';

export function createChoices() {
  const lists: Record<ChoiceList, { rows: ChoiceRow[]; value: string }> = {
    source: { rows: languageChoices(MURVO_SPEAK), value: 'auto' },
    output: { rows: languageChoices(MURVO_WRITE), value: '' },
    tone: { rows: plain(TONES), value: 'none' },
    audience: { rows: plain(AUDIENCES), value: 'none' },
    role: { rows: plain(['']), value: '' },
    model: { rows: [], value: '' },
  };
  const picked = createAnnouncer<[list: ChoiceList, value: string]>('a choice');
  const changed = createAnnouncer<[list: ChoiceList]>('a choice list');

  /** A list that has been filled holds nothing else. */
  function put(list: ChoiceList, value: string) {
    const { rows } = lists[list];
    lists[list].value = rows.length === 0 || rows.some((row) => row.value === value) ? value : '';
    changed.tell(list);
  }

  return {
    value: (list: ChoiceList) => lists[list].value,
    rows: (list: ChoiceList): readonly ChoiceRow[] => lists[list].rows,
    /** True while the value stands in its list only until the service's rows arrive. */
    isProvisional: (list: ChoiceList) =>
      lists[list].rows.some((row) => row.value === lists[list].value && row.label === PROVISIONAL_LABEL),

    /** A choice that was made, by hand or for the person: it becomes the next dictation's default. */
    setPick(list: ChoiceList, value: string) {
      put(list, value);
      picked.tell(list, lists[list].value);
    },

    /** New rows. The value stays when they hold it, unless another is given. Saves nothing. */
    fill(list: ChoiceList, rows: readonly ChoiceRow[], value = lists[list].value) {
      lists[list].rows = [...rows];
      put(list, value);
    },

    /** A saved choice comes back. Saves nothing. */
    restore(list: ChoiceList, value: string) {
      const { rows } = lists[list];
      const arrivesLater = list === 'role' || list === 'audience';
      if (arrivesLater && value && !rows.some((row) => row.value === value)) {
        rows.push({ value, label: PROVISIONAL_LABEL });
      }
      put(list, value);
    },

    /** "AUTO" or the code in capitals; text that is written as spoken shows the spoken side twice. */
    pairLabels(): { from: string; to: string } {
      const label = (code: string) => (code && code !== 'auto' ? code.toUpperCase() : 'AUTO');
      return { from: label(lists.source.value), to: label(lists.output.value || lists.source.value) };
    },

    onPick: picked.hear,
    /** After any change, whoever made it. */
    onChange: changed.hear,
  };
}

/** Writes the settings that changed elsewhere (pill, tray, another start) into the lists; the others stay as picked here. */
export function followSettings(
  choices: Pick<Choices, 'restore'>,
  next: Partial<PublicSettings>,
  before: Partial<PublicSettings>,
): void {
  for (const list of Object.keys(CHOICE_SETTINGS) as SavedChoice[]) {
    const setting = CHOICE_SETTINGS[list];
    const value = next[setting];
    if (typeof value === 'string' && value !== before[setting]) choices.restore(list, value);
  }
}
