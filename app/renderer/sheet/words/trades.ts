import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { Profession } from '../../../shared/words';
import type { TextKey } from '../../../texts';
import { tradeGroups, tradeSearch } from '../../records/trade-names';
import { icon, type Sheet, type View, when } from '../sheet';
import { focusOn, retryLine } from './widgets';

const TRADE_PREVIEW = 12;

export interface TradesOptions {
  id: string;
  title: TextKey;
  isTaken(trade: Profession): boolean;
  chip(trade: Profession): View;
  /** Stands under the title, whether the card is open or not. */
  lead?(isOpen: boolean): View;
}

/** The catalogue of professions in a card that folds: what somebody has taken, a few more, and all of them by a press or a search. */
export function createTrades(sheet: Sheet, { id, title, isTaken, chip, lead }: TradesOptions) {
  const { engine, text, redraw } = sheet;
  const { professions } = engine.records;
  let isOpen = false;
  let showsAll = false;
  let query = '';

  function search(typed: string) {
    query = typed;
    redraw();
  }
  const focusSearch = () => focusOn(sheet, `#${id}-search`);

  function setOpen(open: boolean) {
    isOpen = open;
    redraw();
  }

  /** A taken one is never cut off: its chip is the way to what belongs to it. */
  function preview(trades: readonly Profession[]) {
    const taken = trades.filter(isTaken);
    const others = trades.filter((trade) => !isTaken(trade));
    return [...taken, ...others.slice(0, Math.max(0, TRADE_PREVIEW - taken.length))];
  }

  const chips = (trades: readonly Profession[]) =>
    html`<ul class="chips">${repeat(trades, (trade) => trade.id, chip)}</ul>`;
  const groups = (trades: readonly Profession[]) =>
    tradeGroups(trades).map(
      ([group, members]) => html`
        <section>${when(group, () => html`<h3 class="cap">${professions.groupLabel(group)}</h3>`)} ${chips(members)}</section>`,
    );

  function searchKeys(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !query) return;
    event.preventDefault();
    search('');
  }

  function body() {
    const isSearching = tradeSearch.normalize(query) !== '';
    const all = professions.options();
    const found = all.filter((trade) =>
      tradeSearch.matches(query, professions.tradeLabel(trade), trade.id, trade.label),
    );
    const isThere = professions.isRead() && all.length > 0;
    const mayFold = isThere && !isSearching && found.length > TRADE_PREVIEW;
    return html`
      <div id="${id}-body" class="words-trades">
        <label class="field">${icon('search')}
          <input id="${id}-search" autocomplete="off" spellcheck="false" placeholder=${text('wdTradeSearchHint')}
            aria-label=${text('wdTradeSearchHint')} .value=${live(query)} @keydown=${searchKeys}
            @input=${(event: Event) => search((event.target as HTMLInputElement).value)} />
          ${when(isThere && !isSearching, () => html`<span class="count num">${found.length}</span>`)}
          ${when(
            isSearching,
            () => html`
              <button class="round is-sm" title=${text('wdTradeSearchClear')} aria-label=${text('wdTradeSearchClear')} @click=${() => {
                search('');
                focusSearch();
              }}>${icon('x')}</button>`,
          )}
        </label>
        ${when(!isThere && !professions.hasFailed(), () => html`<p class="dim late">${text('wdLoading')}</p>`)}
        ${when(isThere && found.length === 0, () => html`<p class="dim">${text('wdTradeNoMatch')}</p>`)}
        ${when(isThere, () => html`${!isSearching && showsAll ? groups(found) : chips(isSearching ? found : preview(found))}`)}
        ${when(
          mayFold,
          () => html`
            <button id="${id}-toggle" class="link" @click=${() => {
              showsAll = !showsAll;
              redraw();
            }}>${text(showsAll ? 'wdTradeShowLess' : 'wdTradeShowAll')}</button>`,
        )}
      </div>`;
  }

  return {
    setOpen,
    view: () => html`
      <div id=${id} class="card words-card">
        <button id="${id}-head" class="words-fold" aria-expanded=${isOpen} aria-controls="${id}-body" @click=${() => {
          setOpen(!isOpen);
          if (isOpen) focusSearch();
        }}><span class="cap grow">${text(title)}</span>${icon('down')}</button>
        ${lead?.(isOpen)}
        ${when(professions.hasFailed() && (isOpen || lead), () => retryLine(text('wdProfLoadError'), professions.loadProfessions))}
        ${when(isOpen, body)}
      </div>`,
  };
}
