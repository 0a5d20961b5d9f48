import type { MurvoBridge } from '../../shared/channels';
import { AUDIENCES } from '../../shared/choices';
import type { NamedChoice } from '../../shared/records';
import type { PublicSettings } from '../../shared/settings';
import { ask } from '../kit/ask';
import { latest } from '../kit/latest';
import type { People, Roles } from '../records/directory';
import type { ChoiceRow, Choices } from './choices';

export interface PickersPorts {
  api: Pick<MurvoBridge, 'getModels' | 'setModel'>;
  people: Pick<People, 'load' | 'onAnswer'>;
  roles: Pick<Roles, 'load' | 'onAnswer'>;
  choices: Pick<Choices, 'value' | 'rows' | 'fill' | 'isProvisional' | 'onPick'>;
  settings(): Readonly<Partial<PublicSettings>>;
  saveSettings(changed: Partial<PublicSettings>): void;
  /** The model was not taken. */
  complain(answer: { message?: string } | null): void;
}

/** Shown until the service has named its own. */
const MODEL_FALLBACK: readonly NamedChoice[] = [
  { id: 'gemini', name: 'Gemini', note: 'fast' },
  { id: 'glm', name: 'GLM', note: 'lean' },
  { id: 'deepseek', name: 'DeepSeek', note: 'sharp' },
  { id: 'claude', name: 'Claude', note: 'warm' },
  { id: 'gpt', name: 'GPT', note: 'precise' },
  { id: 'qwen', name: 'Qwen', note: 'multi' },
  { id: 'kimi', name: 'Kimi', note: 'strong' },
];

const named = (prefix: string, items: readonly NamedChoice[]): ChoiceRow[] =>
  items.map(({ id, name, title }) => ({ value: prefix + id, label: name || title || id }));

const roleRows = (roles: readonly NamedChoice[]): ChoiceRow[] => [{ value: '', label: '' }, ...named('', roles)];
/** The person's own people come before the stock audiences. */
const audienceRows = (people: readonly NamedChoice[]): ChoiceRow[] => [
  ...named('persona:', people),
  ...AUDIENCES.map((value) => ({ value, label: '' })),
];

/** Fills the choices that the account has of its own: roles, people and the models that write. */
export function createPickers({ api, people, roles, choices, settings, saveSettings, complain }: PickersPorts) {
  let pickersLoaded = false;
  let pickersLoading: Promise<void> | null = null;
  /** Raised when the account is left: an answer from before belongs to somebody else. */
  let pickersEpoch = 0;
  let modelFamilies: readonly NamedChoice[] = [];
  /** What the service writes with, as far as it has said. */
  let modelSaved = '';
  const picking = latest();
  let taken = Promise.resolve(true);

  /** The first of the wished values that the rows hold. */
  function fill(name: 'role' | 'audience', rows: readonly ChoiceRow[], otherwise: string) {
    const wished = [choices.value(name), settings()[name === 'role' ? 'defaultRole' : 'defaultAudience']];
    const value = wished.find((wish) => wish && rows.some((row) => row.value === wish));
    choices.fill(name, rows, value || otherwise);
  }

  function showModel(id: string) {
    const rows = named('', modelFamilies.length > 0 ? modelFamilies : MODEL_FALLBACK);
    choices.fill('model', rows, rows.some(({ value }) => value === id) ? id : (rows[0]?.value ?? ''));
  }

  async function loadModels(isCurrent = sameEpoch()): Promise<void> {
    const answer = await ask(() => api.getModels());
    if (!isCurrent()) return;
    const body = answer?.ok ? answer.body : null;
    if (body?.families?.length) modelFamilies = body.families;
    if (body?.selected) modelSaved = body.selected;
    showModel(modelSaved);
  }

  function sameEpoch(): () => boolean {
    const epoch = pickersEpoch;
    return () => epoch === pickersEpoch;
  }

  async function loadPickersOnce(isCurrent: () => boolean): Promise<void> {
    pickersLoaded = true;
    const [hasRoles] = await Promise.all([roles.load(), people.load()]);
    if (!isCurrent()) return;
    // An unreadable list is not an empty one: the saved role stays, and the next chance is taken to read again.
    if (!hasRoles) pickersLoaded = false;
    await loadModels(isCurrent);
  }

  function loadPickers(): Promise<void> {
    if (pickersLoading) return pickersLoading;
    const isCurrent = sameEpoch();
    const loading = loadPickersOnce(isCurrent).finally(() => {
      if (isCurrent()) pickersLoading = null;
    });
    pickersLoading = loading;
    return loading;
  }

  /** The service has told a list. A default that it no longer holds goes at once, so that nothing is sent with it. */
  function follow(name: 'role' | 'audience', rows: readonly ChoiceRow[], otherwise: string) {
    const setting = name === 'role' ? 'defaultRole' : 'defaultAudience';
    const saved = settings()[setting];
    if (saved && !rows.some(({ value }) => value === saved)) saveSettings({ [setting]: otherwise });
    fill(name, rows, otherwise);
  }

  people.onAnswer((all) => follow('audience', audienceRows(all), 'none'));
  roles.onAnswer((all) => follow('role', roleRows(all), ''));

  // Shown at once; a refusal brings the model back that really writes.
  choices.onPick(async (name, id) => {
    if (name !== 'model' || !id) return;
    const isNewest = picking();
    const asked = ask(() => api.setModel(id));
    taken = asked.then((told) => told?.ok === true);
    const answer = await asked;
    if (answer?.ok) modelSaved = id;
    else complain(answer);
    if (isNewest()) showModel(modelSaved);
  });

  return {
    /** The models as the service listed them, else those that are known to be there. */
    modelFamilies: () => (modelFamilies.length > 0 ? modelFamilies : MODEL_FALLBACK),
    /** False: the list is only what is known to be there, and worth asking for again. */
    modelsKnown: () => modelFamilies.length > 0,
    /** Whether the service writes with the model that was picked last, as soon as it has said. */
    modelTaken: () => taken,
    loadModels: () => loadModels(),
    loadPickers,

    /** For each state of the account: its lists are read once, and forgotten with it. */
    follow(isSignedIn: boolean) {
      if (!isSignedIn) {
        pickersLoaded = false;
        pickersLoading = null;
        pickersEpoch++;
      } else if (!pickersLoaded || choices.isProvisional('role') || choices.isProvisional('audience')) loadPickers();
    },
    /** The account's lists are others than the window believed. */
    reloadPickers() {
      pickersLoaded = false;
      return loadPickers();
    },
  };
}
