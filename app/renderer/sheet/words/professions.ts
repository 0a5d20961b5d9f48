import { html } from 'lit-html';
import type { Profession } from '../../../shared/words';
import { fillText } from '../../kit/i18n';
import { type Sheet, when } from '../sheet';
import { createTrades } from './trades';
import { focusOn, wordChip } from './widgets';

/** The professions that the person works in. The chip of each leads to its words. */
export function createProfessionsBlock(sheet: Sheet, openPack: (trade: Profession) => void) {
  const { engine, text } = sheet;
  const { professions } = engine.records;
  let isDecided = false;

  const isPicked = ({ id }: Profession) => professions.selectedIds().includes(id);
  /** Another chip stands there now, and the old one took the keyboard with it. */
  const follow = (id: string) => focusOn(sheet, `#words-trades [data-trade="${CSS.escape(id)}"] button`);

  async function pick({ id }: Profession) {
    const picked = professions.addProfession(id);
    follow(id);
    const answer = await picked;
    if (answer.ok && answer.outcome === 'most') engine.showNotice(text('wdProfMaxReached'), true);
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('wdProfUpdateFailed'), true);
  }

  async function drop({ id }: Profession) {
    const dropped = professions.removeProfession(id);
    follow(id);
    const answer = await dropped;
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('wdProfUpdateFailed'), true);
  }

  function chip(trade: Profession) {
    const name = professions.tradeLabel(trade);
    const faded = trade.terms ? '' : 'is-faded';
    const noPack = trade.terms ? '' : text('wdProfNoPack');
    if (!isPicked(trade)) {
      return html`
        <li data-trade=${trade.id}><button class="chip ${faded}" title=${noPack} @click=${() => pick(trade)}>${name}</button></li>`;
    }
    return wordChip({
      label: fillText(text('wdProfChipSelected'), name),
      classes: `is-on ${faded}`,
      title: noPack || text('wdProfOpenPack'),
      trade: trade.id,
      press: () => openPack(trade),
      remove: () => drop(trade),
      removeLabel: text('wdProfRemoveTip'),
    });
  }

  function lead(isOpen: boolean) {
    const picked = professions.selected();
    const names = picked.map(professions.tradeLabel).join(' · ') || text('wdProfNone');
    return html`
      ${when(professions.isRead(), () => html`<p id="words-trades-summary" class="ss">${names}</p>`)}
      ${when(isOpen, () => html`<p class="ss">${text('wdProfSubtitle')}</p>`)}
      ${when(!isOpen && picked.length > 0, () => html`<ul class="chips">${picked.map(chip)}</ul>`)}`;
  }

  const trades = createTrades(sheet, { id: 'words-trades', title: 'wdProfLabel', isTaken: isPicked, chip, lead });

  return {
    follow,
    view: trades.view,
    /** Opens by itself for somebody who has picked nothing, once. */
    whenRead() {
      if (isDecided || !professions.isRead()) return;
      isDecided = true;
      if (professions.selected().length === 0) trades.setOpen(true);
    },
  };
}
