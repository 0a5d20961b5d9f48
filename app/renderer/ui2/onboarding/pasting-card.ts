/*
 * Draws the card that asks for the macOS permission to paste, and remembers whether it was given.
 * Answers come from look or from the pushed grant status, and both end in know, which settles the
 * two flags and redraws. Off macOS it counts as allowed from the start and the view is empty.
 */
import { html, nothing } from 'lit-html';
import { ask } from '../../kit/ask';
import type { U2 } from '../u2';

/** The system shows its own window first. */
const SETTLES_MS = 900;

/** macOS lets nobody paste into other programs without the person's word. Elsewhere there is nothing to ask for. */
export function createPastingCard({ api, isMac, tr, ic }: U2, redraw: () => void) {
  let isAllowed = !isMac;
  let isWaiting = false;

  function know(granted: boolean) {
    isAllowed = granted;
    isWaiting = false;
    redraw();
  }

  async function look() {
    // A failed request gives no true, so it counts as not allowed.
    if (isMac) know((await ask(() => api.getGrantStatus())) === true);
  }

  async function openSettings() {
    if (isWaiting) return;
    // Blocks further presses until know clears it, normally after the delayed look.
    isWaiting = true;
    redraw();
    await ask(() => api.requestGrant());
    setTimeout(look, SETTLES_MS);
  }

  if (isMac) api.onGrantStatus(({ granted }) => know(granted === true));

  return {
    isAllowed: () => isAllowed,
    look,
    view: () =>
      isMac
        ? html`
          <div class="card row is-wide pastecard">
            ${ic('notes')}
            <span class="grow">
              <b class="tt">${tr('Вставка текста')}</b>
              <span class="ss">${tr('macOS один раз спросит «Универсальный доступ» — без него Murvo не сможет вставить готовый текст туда, где курсор.')}</span>
            </span>
            ${
              isAllowed
                ? html`<span class="ok" role="status">${ic('check', 'sm')}${tr('Разрешено')}</span>`
                : html`<button class="btn ${isWaiting ? 'is-busy' : ''}" @click=${openSettings}>${tr('Открыть настройки')}</button>`
            }
          </div>`
        : nothing,
  };
}
