import { html, nothing } from 'lit-html';
import type { HistoryEntry } from '../../../../shared/journal';
import type { IconName } from '../../core/icons';
import type { DimOption } from '../../home/dims';
import type { U2 } from '../../u2';

type Cell = 'lang' | 'tone' | 'who' | 'role';
type Choices = Record<Cell, string>;

const CELLS: readonly { key: Cell; icon: IconName; title: string }[] = [
  { key: 'lang', icon: 'globe', title: 'Язык' },
  { key: 'tone', icon: 'tone', title: 'Тон' },
  { key: 'who', icon: 'people', title: 'Кому' },
  { key: 'role', icon: 'role', title: 'Роль' },
];
/** The languages that most people write in; the whole list is the home's. */
const USUAL = ['', 'en', 'ru', 'hye', 'es', 'de', 'fr', 'it', 'pt', 'zh', 'ja', 'ko', 'ar'];
const UNSET = ['', 'none'];

interface Outcome {
  state: 'writing' | 'written' | 'failed';
  /** How long it took. */
  ms: number;
}

/** Has an entry written anew from what was said; nothing is stored until the person saves it. */
export function createRewrite(u2: U2, redraw: () => void) {
  const { engine, ic, tr } = u2;
  const { journal } = engine.records;
  const chosen = new Map<string, Choices>();
  /** How the last rewrite of an entry went. */
  const outcomes = new Map<string, Outcome>();
  let open: Cell | null = null;

  function choicesOf(id: string): Choices {
    const lang = u2.dimVal('lang');
    const standing = {
      lang: lang === 'same' ? '' : lang,
      tone: u2.dimVal('tone'),
      who: u2.dimVal('who'),
      role: u2.dimVal('role'),
    };
    const choices = chosen.get(id) ?? standing;
    chosen.set(id, choices);
    return choices;
  }

  function fold() {
    if (!open) return false;
    open = null;
    redraw();
    return true;
  }

  async function write(entry: HistoryEntry) {
    const { id } = entry;
    if (!entry.raw_text?.trim()) return u2.toast(tr('У этой записи нет сказанного текста — переписать не из чего'));
    const writing: Outcome = { state: 'writing', ms: 0 };
    outcomes.set(id, writing);
    redraw();
    const { lang, tone, who, role } = choicesOf(id);
    const startedAt = performance.now();
    const { outcome, roleApplied } = await journal.restyleHistoryItem(entry, {
      sourceLanguage: u2.dimVal('speak'),
      outputLanguage: lang,
      tone,
      audience: who,
      role,
    });
    if (roleApplied === false && role) {
      choicesOf(id).role = '';
      engine.result.noteRoleApplied({ roleApplied }, role);
    }
    // Another one was asked for meanwhile.
    if (outcomes.get(id) !== writing) return;
    if (outcome === 'typed') outcomes.delete(id);
    else outcomes.set(id, { state: outcome === 'written' ? outcome : 'failed', ms: performance.now() - startedAt });
    redraw();
  }

  function choose(entry: HistoryEntry, cell: Cell, { value }: DimOption, { currentTarget }: Event) {
    choicesOf(entry.id)[cell] = value;
    open = null;
    // The option goes, and the keyboard stays here.
    const box = currentTarget instanceof Element ? currentTarget.closest('.redo') : null;
    box?.querySelector<HTMLElement>(`[data-key=${cell}]`)?.focus();
    write(entry);
  }

  function offered(cell: Cell, value: string) {
    const options = u2.dimOptions(cell);
    return cell === 'lang'
      ? options.filter((option) => USUAL.includes(option.value) || option.value === value)
      : options;
  }

  const cellView = (entry: HistoryEntry, { key, icon, title }: (typeof CELLS)[number]) => {
    const value = choicesOf(entry.id)[key];
    const press = () => {
      open = open === key ? null : key;
      redraw();
    };
    return html`
      <button class="cell ${UNSET.includes(value) ? '' : 'is-set'} ${open === key ? 'is-open' : ''}" data-key=${key}
        aria-expanded=${open === key} @click=${press}>
        ${ic(icon)}
        <span class="grow"><small>${tr(title)}</small><b>${offered(key, value).find((option) => option.value === value)?.label}</b></span>
        ${ic('down', 'sm')}
      </button>`;
  };

  function optionsView(entry: HistoryEntry, cell: Cell) {
    const value = choicesOf(entry.id)[cell];
    return html`
      <div class="opts" role="group">
        ${offered(cell, value).map(
          (option) => html`
            <button class="opt ${option.value === value ? 'is-on' : ''}" aria-pressed=${option.value === value}
              @click=${(event: Event) => choose(entry, cell, option, event)}>
              <span class="grow">${option.label}</span>${ic('check', 'sm tick')}
            </button>`,
        )}
      </div>`;
  }

  return {
    /** Tells whether there were options to fold away. */
    fold,
    isWriting: (id: string) => outcomes.get(id)?.state === 'writing',
    /** What was said of an earlier rewrite is said once. */
    forget(id: string) {
      if (outcomes.get(id)?.state !== 'writing') outcomes.delete(id);
    },

    /** What became of the rewrite, in front of the button that saves its text. */
    told(id: string) {
      const outcome = outcomes.get(id);
      if (!outcome) return null;
      const words = {
        writing: () => tr('Переписываю…'),
        written: () => tr('Переписано за %1 · %2', u2.fmtS(outcome.ms), u2.famName()),
        failed: () => tr('Облако не ответило — текст остался прежним.'),
      };
      return html`${outcome.state === 'failed' ? nothing : ic('cloud', 'sm')}<span class="grow">${words[outcome.state]()}</span>`;
    },

    view: (entry: HistoryEntry) => html`
      <section class="redo">
        <header class="meta"><b>${tr('Переписать иначе')}</b><span class="count cut">${tr('заново не говорить · %1', u2.famName())}</span></header>
        <div class="cells">${CELLS.map((cell) => cellView(entry, cell))}</div>
        ${open ? optionsView(entry, open) : nothing}
      </section>`,
  };
}
