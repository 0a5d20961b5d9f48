import { html, nothing } from 'lit-html';
import { MURVO_SPEAK } from '../../../../shared/languages';
import { isRule } from '../../../engine/favourites';
import type { U2 } from '../../u2';

/** The languages that come first wherever one is picked. They stay in the table's order here: none moves from under the pointer. */
export function createFavouritesSheet(u2: U2) {
  const { engine, ic, tr } = u2;
  const { favourites, pairs } = engine;
  let query = '';

  const row = ([code, english, native, flag]: (typeof MURVO_SPEAK)[number]) => {
    const isOn = favourites.isFavourite(code);
    return html`
      <button class="opt ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} data-code=${code}
        @click=${() => {
          favourites.toggleFavLang(code);
          sheet.redraw();
        }}>
        <span class="flag">${flag ?? '🌐'}</span>
        <span class="grow">${native}${english === native ? nothing : html` <small class="pale">${english}</small>`}</span>
        ${ic('check', 'sm tick')}
      </button>`;
  };

  const sheet = u2.makeSheet({
    id: 'u2-favs',
    classes: 'is-favs',
    label: () => tr('Языки'),
    title: () => tr('Мои языки'),
    view: () => html`
      <div class="sheet-body favs">
        <p class="dim">${tr('Они стоят первыми везде, где выбирают язык.')}</p>
        <label class="field">${ic('search', 'sm')}
          <input placeholder=${tr('Найти язык')} aria-label=${tr('Найти язык')} autofocus .value=${query} @input=${(
            event: Event,
          ) => {
            query = (event.target as HTMLInputElement).value;
            sheet.redraw();
          }} />
        </label>
        <div class="lang-list">${MURVO_SPEAK.filter((one) => !isRule(one) && pairs.langMatches(one, query)).map(row)}</div>
        <div class="sheet-acts"><button class="btn is-main" @click=${() => sheet.close()}>${tr('Готово')}</button></div>
      </div>`,
  });

  return {
    isOpen: sheet.isOpen,
    open() {
      query = '';
      sheet.open();
    },
  };
}
