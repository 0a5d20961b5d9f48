import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { TextKey } from '../../../texts';
import { bannedPieces } from '../../records/profile';
import { type Sheet, type View, when } from '../sheet';
import { createAddRow, keepFocus, retryLine, wordChip } from './widgets';

const ABOUT_MAX = 1000;

/** How the person writes, in their own words, and what is never to be written: two cards from one answer. */
export function createProfileBlocks(sheet: Sheet) {
  const { engine, text, redraw } = sheet;
  const { profile } = engine.records;
  /** The last save of each failed. */
  const failed = { about: false, banned: false };
  let isSaving = false;

  function tell(part: keyof typeof failed, line: TextKey, answer: { ok: boolean; status?: number }) {
    if (answer.status === 401) return;
    failed[part] = !answer.ok;
    if (!answer.ok) engine.showNotice(text(line), true);
    redraw();
  }

  async function saveAbout() {
    isSaving = true;
    redraw();
    const answer = await profile.saveAbout();
    isSaving = false;
    tell('about', 'wdAboutSaveFailed', answer);
    redraw();
  }

  const addRow = createAddRow(sheet, {
    id: 'words-banned-in',
    placeholder: 'wdBannedAddHint',
    async add(typed) {
      const pieces = bannedPieces(typed);
      if (pieces.length === 0) return false;
      const answer = await profile.addBannedWords(pieces);
      const isThere = answer.ok && answer.outcome !== 'full';
      tell('banned', 'wdBannedUpdateFailed', answer.ok ? { ok: isThere } : answer);
      return isThere;
    },
  });

  async function remove(word: string) {
    const removal = profile.removeBannedWord(word);
    keepFocus(sheet, '#words-banned-in');
    tell('banned', 'wdBannedUpdateFailed', await removal);
  }

  const errorLine = (isShown: boolean, line: TextKey) =>
    when(isShown, () => html`<p class="words-error" role="alert">${text(line)}</p>`);

  /** A field over a text that did not arrive would offer to save an older one over it, or emptiness. */
  const unlessLost = (view: () => View): View => (profile.isOutdated() ? html`` : view());
  const isReading = () => profile.isLoading() || (profile.isOutdated() && !profile.hasFailed());

  const aboutCard = () => html`
    <div class="card words-card">
      <p class="cap">${text('wdAboutHeader')}</p>
      <div class="compose">
        <div class="grows" data-text=${profile.about()}>
          <textarea id="words-about" rows="4" maxlength=${ABOUT_MAX} dir="auto" placeholder=${text('wdAboutHint')}
            aria-label=${text('wdAboutHeader')} .value=${live(profile.about())}
            @input=${(event: Event) => {
              profile.editAbout((event.target as HTMLTextAreaElement).value);
              redraw();
            }}></textarea>
        </div>
        <div class="acts">
          <span class="count num grow">${profile.about().length}/${ABOUT_MAX}</span>
          <button id="words-about-save" class="btn is-sm ${profile.isAboutChanged() ? 'is-main' : 'is-quiet'}"
            ?disabled=${isSaving || !profile.isAboutChanged()} @click=${saveAbout}>
            ${text(profile.isAboutChanged() ? 'wdSave' : 'wdSaved')}
          </button>
        </div>
      </div>
      ${errorLine(failed.about, 'wdAboutSaveFailed')}
    </div>`;

  const bannedCard = () => {
    const words = profile.bannedWords();
    return html`
      <div class="card words-card">
        <p class="cap">${text('wdBannedHeader')}</p><p class="ss">${text('wdBannedCaption')}</p>
        ${addRow()}
        ${when(profile.isKnown() && !profile.hasFailed() && words.length === 0, () => html`<p class="ss">${text('wdBannedEmpty')}</p>`)}
        <ul id="words-banned-list" class="terms">
          ${words.map((word) =>
            wordChip({
              label: word,
              classes: 'is-struck',
              title: text('wdBannedRemoveTip'),
              press: () => remove(word),
              remove: () => remove(word),
              removeLabel: text('wdBannedRemoveTip'),
            }),
          )}
        </ul>
        ${errorLine(failed.banned, 'wdBannedUpdateFailed')}
      </div>`;
  };

  return {
    about: () => html`
      ${unlessLost(aboutCard)}
      ${when(isReading(), () => html`<p class="dim late" aria-busy="true">${text('wdLoading')}</p>`)}
      ${when(profile.hasFailed(), () => retryLine(text('wdStyleLoadError'), profile.loadProfile))}`,
    banned: () => unlessLost(bannedCard),
  };
}
