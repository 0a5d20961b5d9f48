/*
 * Lets the person choose the spoken language, the written one and that of the window. Both columns
 * are one view drawn twice, told apart by a side that leads to its list in the engine's choices
 * and to its own search text. A pick goes to the choices, whose news brings the redraw, so the
 * page keeps no copy of what is chosen. The searches are the only state here, and they are emptied
 * on leaving and when the window's language changes.
 */
import { html, nothing } from 'lit-html';
import { type LanguageRow, MURVO_UI_LANGUAGES } from '../../../shared/languages';
import type { U2 } from '../u2';
import type { Step } from './step';

/**
 * The list is the name under which the engine keeps the choice; the rule is the label of the row
 * that stands for no particular language.
 */
const SIDES = {
  speak: { list: 'source', title: 'Я говорю', rule: 'Определять сам' },
  write: { list: 'output', title: 'Murvo пишет', rule: 'Как сказано' },
} as const;
type Side = keyof typeof SIDES;

/** The chosen row stands a little below the top, so that it is seen that the list goes on upwards. */
const ROW_AT = 84;

/** What is spoken, what is written, and the language of the window. Each choice holds at once. */
export function createLanguagesStep(u2: U2, redraw: () => void): Step {
  const { engine, obRoot, tr, ic } = u2;
  const { account, choices, favourites, pairs } = engine;
  const queries: Record<Side, string> = { speak: '', write: '' };

  const chosen = (side: Side) => choices.value(SIDES[side].list);
  // The spoken list marks its rule by the code auto and the written one by an empty code. Such
  // rows take their name from the side, not from the table.
  const isRule = ([code]: LanguageRow) => code === 'auto' || code === '';
  const nameOf = (side: Side, row: LanguageRow) => (isRule(row) ? tr(SIDES[side].rule) : row[2]);
  const mark = ([code, , , flag]: LanguageRow) =>
    flag ? html`<span class="flag">${flag}</span>` : ic(code === 'auto' ? 'sparkle' : 'wave', 'sm');

  // A blank search keeps all rows in the order of the favourites. A rule row is matched by its
  // translated label, since that is the text the person sees, and the others by the engine's own
  // matching.
  function found(side: Side): readonly LanguageRow[] {
    const query = queries[side].trim().toLowerCase();
    const isWanted = (row: LanguageRow) =>
      isRule(row) ? nameOf(side, row).toLowerCase().includes(query) : pairs.langMatches(row, query);
    return favourites[side]().filter((row) => !query || isWanted(row));
  }

  const column = (side: Side) => obRoot.querySelector<HTMLElement>(`.langs [data-side=${side}]`);

  function showChosen() {
    for (const side of Object.keys(SIDES) as Side[]) {
      const list = column(side)?.querySelector<HTMLElement>('[role=listbox]');
      const row = list?.querySelector<HTMLElement>('[aria-selected=true]');
      // A row 300 pixels down scrolls the list to 216. For one at 40 the result is -44, which the
      // browser takes as 0.
      if (list && row) list.scrollTop = row.offsetTop - ROW_AT;
    }
  }

  function find(side: Side, query: string) {
    queries[side] = query;
    redraw();
  }

  /** From the search field down into the list, and along it. */
  function walk(side: Side, event: KeyboardEvent) {
    const rows = [...(column(side)?.querySelectorAll<HTMLElement>('[role=option]') ?? [])];
    // From the search field this is -1, so the arrow down leads to row 0. From the first row the
    // arrow up gives -1, which below means back to the field.
    const at = rows.indexOf(event.target as HTMLElement);
    const steps: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 };
    const next = steps[event.key];
    const isTyping = event.target instanceof HTMLInputElement;
    // In the field only the arrow down is taken; the arrow up, Home and End stay with the text
    // cursor.
    if (next === undefined || (isTyping && event.key !== 'ArrowDown')) return;
    event.preventDefault();
    // Past the last row the focus stays on the last one. In an empty list there is no row to
    // focus, and nothing happens.
    if (next < 0) column(side)?.querySelector('input')?.focus();
    else rows[Math.min(next, rows.length - 1)]?.focus();
  }

  function fieldKeys(side: Side, event: KeyboardEvent) {
    // Escape is kept from the rest of the page only while there is a search to clear; in an empty
    // field it goes on upwards.
    if (event.key === 'Escape' && queries[side]) {
      event.stopPropagation();
      find(side, '');
    }
    const [first] = found(side);
    // Enter takes the first row found. An Enter that ends the composing of a character is no
    // choice, and with a blank search it would pick the top row unasked.
    if (event.key === 'Enter' && !event.isComposing && queries[side].trim() && first) {
      choices.setPick(SIDES[side].list, first[0]);
    }
  }

  function columnView(side: Side) {
    const { list, title } = SIDES[side];
    const rows = found(side);
    // Sought in the whole list and not among the rows found, so the heading still names the choice
    // while a search hides it.
    const current = favourites[side]().find(([code]) => code === chosen(side));
    // One stop of the Tab key for the whole list.
    const stop = rows.some(([code]) => code === chosen(side)) ? chosen(side) : rows[0]?.[0];
    return html`
      <section class="card" data-side=${side} aria-label=${tr(title)} @keydown=${(event: KeyboardEvent) => walk(side, event)}>
        <header><span class="cap">${tr(title)}</span>${current ? html`<b>${mark(current)}<span class="cut">${nameOf(side, current)}</span></b>` : nothing}</header>
        <label class="field">
          ${ic('search', 'sm')}
          <input type="text" autocomplete="off" spellcheck="false" placeholder=${tr('Найти язык')} aria-label=${tr('Найти язык')}
            .value=${queries[side]} @input=${(event: Event) => find(side, (event.target as HTMLInputElement).value)}
            @keydown=${(event: KeyboardEvent) => fieldKeys(side, event)} />
        </label>
        <div class="lang-rows" role="listbox" aria-label=${tr(title)}>
          ${rows.map(
            (row) => html`
              <button class="opt ${row[0] === chosen(side) ? 'is-on' : ''}" role="option" aria-selected=${row[0] === chosen(side)}
                tabindex=${row[0] === stop ? 0 : -1} data-code=${row[0]} @click=${() => choices.setPick(list, row[0])}>
                ${mark(row)}<span class="cut">${nameOf(side, row)}</span>
                ${isRule(row) || row[1] === row[2] ? nothing : html`<small class="ss cut">${row[1]}</small>`}
                <span class="tick">${ic('check', 'sm')}</span>
              </button>`,
          )}
          ${rows.length === 0 ? html`<p class="ss" role="status">${tr('Такого языка нет')}</p>` : nothing}
        </div>
      </section>`;
  }

  function showAll() {
    queries.speak = '';
    queries.write = '';
  }

  // The language in use is left alone, so pressing it again neither saves nor clears a search.
  function speakTo(code: string) {
    if (code === u2.lang()) return;
    showAll();
    account.saveSettings({ uiLanguage: code });
    // The texts may still be on their way; the whole lists are there at once.
    redraw();
    // Comes after the redraw, because the chosen row may have been hidden by a search and has to
    // be in the list to be measured.
    showChosen();
  }

  // Changes of the other lists don't show on this page and bring no redraw.
  choices.onChange((list) => void ((list === 'source' || list === 'output') && redraw()));

  return {
    name: 'Языки',
    enter: showChosen,
    leave: showAll,
    view: () => html`
      <h1 tabindex="-1">${tr('Говорю и')} <em>${tr('пишу')}</em></h1>
      <p class="lead">${tr('Скажите на одном языке — отправьте на другом. 140 языков в обе стороны.')}</p>
      <div class="langs">${columnView('speak')}${ic('arrow')}${columnView('write')}</div>
      <div class="card ui-langs" role="group" aria-labelledby="ui-langs">
        <span id="ui-langs" class="ss">${tr('Язык<br>программы').replace('<br>', ' ')}</span>
        <div class="chips">
          ${MURVO_UI_LANGUAGES.map(
            ([code, name, flag]) => html`
              <button class="chip ${code === u2.lang() ? 'is-on' : ''}" aria-pressed=${code === u2.lang()} lang=${code}
                @click=${() => speakTo(code)}><span class="flag">${flag}</span>${name}</button>`,
          )}
        </div>
      </div>`,
  };
}
