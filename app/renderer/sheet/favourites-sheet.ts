/*
 * Draws the Settings row that sums up the marked languages and the sheet where they are marked or
 * unmarked. The marks live in `engine.favourites` and are read afresh at each drawing, so the row
 * and the sheet show the same state; what is kept here is whether the sheet is open. A click on
 * the row opens it, and both the close button and a click on the bare scrim go through the same
 * setter, which redraws.
 */
import { html } from 'lit-html';
import { type LanguageRow, MURVO_SPEAK } from '../../shared/languages';
import { isRule } from '../engine/favourites';
import { icon, type Sheet, when } from './sheet';

/** The Settings row spells out no more names. */
const FAV_ROW_MAX = 4;

/**
 * The native name wins, and the English one stands in when it is empty. Without a flag the gap
 * goes too, so the label does not begin with blanks.
 */
const flagged = ([, english, native, flag]: LanguageRow, gap: string) =>
  flag ? `${flag}${gap}${native || english}` : native || english;

/** "My languages": the row in Settings, and the sheet where they are marked. */
export function createFavouritesSheet({ engine, text, redraw }: Sheet) {
  const { favourites } = engine;
  let isOpen = false;

  function set(open: boolean) {
    isOpen = open;
    redraw();
  }

  function names() {
    const rows = favourites.rows();
    if (rows.length === 0) return text('setFavLangsSub');
    // Six marked languages give the first four names and " +2"; exactly four give no suffix.
    const more = rows.length > FAV_ROW_MAX ? ` +${rows.length - FAV_ROW_MAX}` : '';
    return (
      rows
        .slice(0, FAV_ROW_MAX)
        .map((row) => flagged(row, ' '))
        .join(' · ') + more
    );
  }

  return {
    isOpen: () => isOpen,
    closeFavLangs: () => set(false),
    row: () => html`
      <button id="open-fav-langs" class="row" @click=${() => set(true)}>
        <span class="grow"><span class="tt">${text('setFavLangs')}</span><span class="ss">${names()}</span></span>
      </button>`,

    /** In the table's order: a marked language never moves away from under the pointer. */
    view: () =>
      when(
        isOpen,
        () => html`
          <div id="fav-overlay" class="scrim" @click=${(event: Event) => void (event.target === event.currentTarget && set(false))}>
            <div id="fav-sheet" class="sheet" role="dialog" aria-modal="true" aria-label=${text('setFavLangs')}>
              <header class="sheet-head">
                <div class="grow"><h2>${text('setFavLangs')}</h2><p class="dim">${text('setFavLangsDesc')}</p></div>
                <button id="fav-close" class="round" aria-label=${text('close')} @click=${() => set(false)}>${icon('x')}</button>
              </header>
              <div id="fav-list" class="sheet-body">
                ${MURVO_SPEAK.filter((row) => !isRule(row)).map((row) => {
                  const isOn = favourites.isFavourite(row[0]);
                  return html`
                    <button class="opt fav-row ${isOn ? 'is-on' : ''}" aria-pressed=${isOn}
                      @click=${() => favourites.toggleFavLang(row[0])}>
                      ${flagged(row, '  ')}<span class="tick">${icon('check')}</span>
                    </button>`;
                })}
              </div>
            </div>
          </div>`,
      ),
  };
}
