import { html } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import type { Profession } from '../../../shared/words';
import { fillText } from '../../kit/i18n';
import { type OpenPack, packLang } from '../../records/word-pack';
import { icon, type Sheet, when } from '../sheet';
import { createAddRow, focusOn, retryLine } from './widgets';

/** The words that Murvo knows for a profession: each can be struck out, and the person's own go into the dictionary. */
export function createWordPackSheet(sheet: Sheet, whenClosed: (trade: string) => void) {
  const { engine, text, redraw } = sheet;
  const { choices, language } = engine;
  const { dictionary, professions, wordPacks } = engine.records;
  let open: { trade: Profession; pack: OpenPack; end(): void } | null = null;
  /** Counts what changed in the pack: thousands of chips are not gone through for anything else. */
  let news = 0;

  const count = (value: number) => value.toLocaleString(language.uiLang());

  const addRow = createAddRow(sheet, {
    id: 'word-pack-in',
    placeholder: 'wdPtermsAddPlaceholder',
    most: 80,
    async add(typed) {
      const answer = await dictionary.addWord(typed.trim());
      if (!answer.ok) {
        if (answer.status !== 401) engine.showNotice(text('wdTermsAddFailed'), true);
        return false;
      }
      if (answer.outcome === 'full') engine.showNotice(text('wdDictFull'), true);
      else engine.showNotice(text(answer.outcome === 'added' ? 'wdTermsAdded' : 'wdDictAlready'));
      return answer.outcome !== 'full';
    },
  });

  function close(): boolean {
    if (!open) return false;
    const { trade, pack, end } = open;
    open = null;
    end();
    pack.close();
    redraw();
    whenClosed(trade.id);
    return true;
  }

  function openPack(trade: Profession) {
    close();
    const lang = packLang(choices.value('source'), choices.value('output'), language.uiLang());
    const pack = wordPacks.openPack(trade.id, lang);
    const end = pack.onChange(() => {
      news++;
      redraw();
    });
    open = { trade, pack, end };
    redraw();
    focusOn(sheet, '#word-pack-close');
  }

  async function strike(term: string) {
    const answer = await wordPacks.toggleExcluded(term);
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('wdTermsToggleFailed'), true);
  }

  const chip = (term: string) => {
    const isStruck = wordPacks.isStruck(term);
    return html`
      <button class="chip ${isStruck ? 'is-struck' : ''}" aria-pressed=${!isStruck} dir="auto"
        title=${text(isStruck ? 'wdTermsStruckTip' : 'wdTermsStrikeTip')} @click=${() => strike(term)}>${term}</button>`;
  };

  function packView(pack: OpenPack) {
    const terms = pack.terms();
    const isThere = pack.state() === 'there';
    return html`
      <div class="card words-card">
        <p class="line-of"><span class="cap grow">${text('wdPtermsListLabel')}</span><span id="word-pack-size" class="count num">${count(pack.packTotal())}</span></p>
        <label class="field">${icon('search')}
          <input id="word-pack-search" autocomplete="off" spellcheck="false" placeholder=${text('wdPtermsSearch')}
            aria-label=${text('wdPtermsSearch')} @input=${(event: Event) => pack.setQuery((event.target as HTMLInputElement).value)} />
        </label>
        <p class="ss">${text('wdTermsExcludedNote')}</p>
        <div id="word-pack-terms" class="chips">${guard([pack, news, language.uiLang()], () => terms.map(chip))}</div>
        ${when(isThere && terms.length === 0, () => html`<p class="dim">${text('wdTermsEmpty')}</p>`)}
        ${when(pack.state() === 'loading', () => html`<p class="dim late" aria-busy="true">${text('wdLoading')}</p>`)}
        ${when(pack.state() === 'failed', () => retryLine(text('wdTermsLoadError'), pack.retry))}
        ${when(
          terms.length > 0,
          () => html`
            <p class="line-of">
              <span id="word-pack-shown" class="ss num grow">${fillText(text('wdTermsShown'), count(terms.length), count(pack.total()))}</span>
              ${when(
                isThere && terms.length < pack.total(),
                () =>
                  html`<button id="word-pack-more" class="btn is-sm" @click=${pack.more}>${text('wdTermsMore')}</button>`,
              )}
            </p>`,
        )}
      </div>`;
  }

  return {
    openPack,
    close,
    isOpen: () => open !== null,
    view: () =>
      when(open, () => {
        if (!open) return html``;
        const { trade, pack } = open;
        return html`
          <div class="scrim" @click=${(event: Event) => void (event.target === event.currentTarget && close())}>
            <div id="word-pack" class="sheet is-wide" role="dialog" aria-modal="true" aria-labelledby="word-pack-title">
              <header class="sheet-head">
                <div class="grow"><h2 id="word-pack-title">${professions.tradeLabel(trade)}</h2><p class="dim">${text('wdPtermsSubtitle')}</p></div>
                <button id="word-pack-close" class="round" aria-label=${text('close')} @click=${close}>${icon('x')}</button>
              </header>
              <div class="sheet-body">
                <div class="card words-card"><p class="cap">${text('wdPtermsAddLabel')}</p>${addRow()}<p class="ss">${text('wdPtermsAddCaption')}</p></div>
                ${packView(pack)}
              </div>
            </div>
          </div>`;
      }),
  };
}
