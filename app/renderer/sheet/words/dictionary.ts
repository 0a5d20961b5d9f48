import { html } from 'lit-html';
import { fillText } from '../../kit/i18n';
import { type Sheet, when } from '../sheet';
import { createAddRow, keepFocus, retryLine, wordChip } from './widgets';

/** Names and words that are always spelled right. */
export function createDictionaryBlock(sheet: Sheet) {
  const { engine, text } = sheet;
  const { dictionary } = engine.records;

  const addRow = createAddRow(sheet, {
    id: 'words-dict-in',
    placeholder: 'wdDictAddPlaceholder',
    most: 80,
    async add(typed) {
      const answer = await dictionary.addTerm(typed);
      if (answer.ok && answer.outcome === 'full') engine.showNotice(text('wdDictFull'), true);
      if (!answer.ok && answer.status !== 401) engine.showNotice(text('wdDictAddFailed'), true);
      return answer.ok && answer.outcome !== 'full';
    },
  });

  async function remove(word: string) {
    const removal = dictionary.removeTerm(word);
    keepFocus(sheet, '#words-dict-in');
    const answer = await removal;
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('wdDictRemoveFailed'), true);
  }

  return () => {
    const words = dictionary.dictionaryTerms();
    return html`
      <header class="ch"><h2>${text('wdDictTitle')}</h2><p>${text('wdDictSubtitle')}</p></header>
      <div class="card words-card"><p class="cap">${text('wdDictAddLabel')}</p>${addRow()}</div>
      ${when(dictionary.hasFailed(), () => retryLine(text('wdDictLoadError'), dictionary.loadDictionary))}
      ${when(dictionary.isLoading(), () => html`<p class="dim late" aria-busy="true">${text('wdLoading')}</p>`)}
      ${when(dictionary.isKnown() && !dictionary.hasFailed() && words.length === 0, () => html`<p class="dim">${text('wdDictEmpty')}</p>`)}
      ${when(
        words.length > 0,
        () => html`
          <p id="words-dict-count" class="cap">${fillText(text('wdDictWordsCount'), words.length)}</p>
          <ul id="words-dict-list" class="terms">
            ${words.map((word) => wordChip({ label: word, remove: () => remove(word), removeLabel: text('wdDictRemoveTip') }))}
          </ul>`,
      )}`;
  };
}
