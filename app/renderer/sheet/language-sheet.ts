import { html } from 'lit-html';
import { type LanguageRow, MURVO_SPEAK, MURVO_WRITE } from '../../shared/languages';
import type { ChoiceList } from '../engine/choices';
import { icon, type Sheet, selectView, switchView, when } from './sheet';

/** Chips that a folded grid shows. */
const CHIPS_COLLAPSED = 4;

type Side = 'source' | 'output';
const TABLES: Record<Side, readonly LanguageRow[]> = { source: MURVO_SPEAK, output: MURVO_WRITE };

const flagIn = (table: readonly LanguageRow[], code: string) => table.find((row) => row[0] === code)?.[3] ?? '🌐';

/** The chosen pair as one button, and the sheet where both languages are picked. */
export function createLanguageSheet({ engine, text, redraw, afterDrawing }: Sheet) {
  const { account, choices, labels, pairs } = engine;
  const chipsExpanded: Record<Side, boolean> = { source: false, output: false };
  let isOpen = false;
  let langQuery = '';
  let newPair: { from: string; to: string } | null = null;

  const searchBox = () => document.querySelector<HTMLInputElement>('#lang-search');

  function search(query: string) {
    langQuery = query;
    redraw();
  }

  function set(open: boolean) {
    isOpen = open;
    newPair = null;
    langQuery = '';
    redraw();
    if (open) afterDrawing(() => searchBox()?.focus());
  }

  const chip = (list: ChoiceList, value: string, flag: string, name: string) => html`
    <button class="chip lang-chip ${choices.value(list) === value ? 'is-on' : ''}" aria-pressed=${choices.value(list) === value}
      @click=${() => choices.setPick(list, value)}><span class="flag">${flag}</span><span class="name">${name}</span></button>`;

  /** The chosen language is always among what is shown. */
  function shownRows(side: Side): readonly LanguageRow[] {
    const all = TABLES[side];
    if (langQuery.trim()) return all.filter((row) => pairs.langMatches(row, langQuery));
    if (chipsExpanded[side]) return all;
    const first = all.slice(0, CHIPS_COLLAPSED);
    const isChosen = ([code]: LanguageRow) => code === choices.value(side);
    return first.some(isChosen) ? first : [...first.slice(0, CHIPS_COLLAPSED - 1), ...all.filter(isChosen)];
  }

  const grid = (side: Side) => html`
    <p class="cap">${text(side === 'source' ? 'iSpeak' : 'writeIn')}</p>
    <div id=${side === 'source' ? 'speak-chips' : 'write-chips'} class="chips">
      ${shownRows(side).map((row) => chip(side, row[0], row[3] ?? '🌐', labels.langLabel(row)))}
    </div>
    ${when(
      !langQuery.trim(),
      () => html`
        <button id=${side === 'source' ? 'speak-all' : 'write-all'} class="link" @click=${() => {
          chipsExpanded[side] = !chipsExpanded[side];
          redraw();
        }}>${text(chipsExpanded[side] ? 'showLess' : 'showAll')} (${TABLES[side].length})</button>`,
    )}`;

  /** "auto" reads "Auto"; the text as it is spoken repeats the spoken side. */
  const short = (code: string) => (code === 'auto' ? 'Auto' : code.toUpperCase());
  const pill = (key: string) => {
    const [from = '', to = ''] = key.split('>');
    return html`
      <button class="chip pair-pill ${pairs.currentPairKey() === key ? 'is-on' : ''}" @click=${() => pairs.choose(key)}>
        ${short(from)}<span class="pair-arrow">→</span>${short(to === 'same' ? from : to)}
      </button>`;
  };

  function newPairForm() {
    if (!newPair) return null;
    const pair = newPair;
    const add = () => {
      pairs.pin(pair.from, pair.to);
      newPair = null;
      redraw();
    };
    return html`
      <div id="pair-new" class="line-of">
        ${selectView('pair-new-from', labels.languageOptions('source'), pair.from, (from) => {
          pair.from = from;
        })}
        ${selectView('pair-new-to', labels.languageOptions('output'), pair.to, (to) => {
          pair.to = to;
        })}
        <button id="pair-new-add" class="btn is-sm is-main" @click=${add}>${text('addPair')}</button>
        <button id="pair-new-cancel" class="btn is-sm is-quiet" @click=${() => {
          newPair = null;
          redraw();
        }}>${text('cancel')}</button>
      </div>`;
  }

  const pairsRow = () => html`
    <p class="cap">${text('frequentPairs')}</p>
    <div id="pairs-block" class="chips">
      ${pairs.shown().map(pill)}
      <button class="chip pair-pill pair-add ${pairs.isFull() ? 'is-done' : ''}" ?disabled=${pairs.isFull()}
        title=${text(pairs.isFull() ? 'pairFull' : 'pairAddHint')} @click=${() => {
          newPair = { from: choices.value('source'), to: choices.value('output') };
          redraw();
        }}>+ ${text('addPair')}</button>
    </div>
    ${newPairForm()}`;

  function searchKey(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !langQuery) return;
    event.stopPropagation();
    search('');
  }

  const sheetView = () => html`
    <div id="sheet-backdrop" class="scrim" @click=${(event: Event) => void (event.target === event.currentTarget && set(false))}>
      <div id="lang-sheet" class="sheet is-wide" role="dialog" aria-modal="true" aria-label=${text('menuLanguages')}>
        <header class="sheet-head">
          <label class="field grow">
            <input id="lang-search" placeholder=${text('langSearch')} .value=${langQuery} @keydown=${searchKey}
              @input=${() => search(searchBox()?.value ?? '')} />
          </label>
          ${when(
            langQuery,
            () =>
              html`<button id="lang-search-clear" class="round" aria-label=${text('clearAll')} @click=${() => {
                search('');
                searchBox()?.focus();
              }}>${icon('x')}</button>`,
          )}
          <button id="sheet-swap" class="round" title=${text('swapLanguages')} aria-label=${text('swapLanguages')} @click=${pairs.swapLanguages}>${icon('swap')}</button>
          <button id="sheet-close" class="round" aria-label=${text('close')} @click=${() => set(false)}>${icon('down')}</button>
        </header>
        <div class="sheet-body">
          ${pairsRow()} ${grid('source')} ${grid('output')}
          ${when(
            langQuery.trim() && shownRows('source').length + shownRows('output').length === 0,
            () => html`<p id="lang-search-empty" class="dim">${text('langSearchNoMatch')}</p>`,
          )}
          <p class="cap">${text('toLabel')}</p>
          <div id="audience-chips" class="chips">
            ${choices.rows('audience').map((row) => chip('audience', row.value, '•', labels.optionLabel('audience', row)))}
          </div>
          <div class="line-of">
            <span class="grow">${text('privateLabel')}</span>
            ${switchView('sheet-private', text('privateLabel'), account.settings().privateByDefault === true, (on) =>
              account.saveSettings({ privateByDefault: on }),
            )}
          </div>
        </div>
      </div>
    </div>`;

  return {
    isOpen: () => isOpen,
    openLangSheet: () => set(true),
    closeLangSheet: () => set(false),
    view: () => when(isOpen, sheetView),

    button() {
      const { from, to } = choices.pairLabels();
      const source = choices.value('source');
      const output = choices.value('output');
      return html`
        <button id="langpair" class="btn" aria-expanded=${isOpen} @click=${() => set(true)}>
          <span class="flag">${flagIn(MURVO_SPEAK, source)}</span><span id="langpair-from">${from}</span>→
          <span class="flag">${output ? flagIn(MURVO_WRITE, output) : flagIn(MURVO_SPEAK, source)}</span><span id="langpair-to">${to}</span>
        </button>`;
    },
  };
}
