import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { AccountInfo } from '../../shared/account';
import { accountMail } from '../engine/account';
import { ask } from '../kit/ask';
import { onEnter } from '../kit/fields';
import { reasonOf } from '../kit/reason';
import { icon, type Sheet, selectView, when } from './sheet';

const SAVED_MS = 1500;

/** The name that the window greets with, and the language it writes in. */
export function createProfileSheet({ engine, api, text, redraw, afterDrawing }: Sheet) {
  const { account, choices, labels } = engine;
  let isOpen = false;
  let name = '';
  let label: 'profileSave' | 'profileSaved' = 'profileSave';
  let isSaving = false;
  /** Newer than this state of the account, until the next one comes. */
  let saved: { name: string; than: AccountInfo | null | undefined } | null = null;

  const info = () => account.state()?.account;

  function set(open: boolean) {
    isOpen = open;
    redraw();
  }

  async function save() {
    const typed = name.trim();
    if (isSaving) return;
    isSaving = true;
    redraw();
    const answer = await ask(() => api.saveProfileName(typed));
    isSaving = false;
    if (answer?.ok) {
      saved = { name: typed, than: info() };
      label = 'profileSaved';
      setTimeout(() => {
        label = 'profileSave';
        redraw();
      }, SAVED_MS);
    } else engine.showNotice(reasonOf(answer, text('genericError')), true);
    redraw();
  }

  return {
    isOpen: () => isOpen,
    openProfile() {
      name = (saved?.than === info() ? saved?.name : info()?.name) ?? '';
      label = 'profileSave';
      set(true);
      afterDrawing(() => document.querySelector<HTMLElement>('#profile-name')?.focus());
    },
    /** Tells whether it was open. */
    close(): boolean {
      const wasOpen = isOpen;
      if (wasOpen) set(false);
      return wasOpen;
    },
    view: () =>
      when(
        isOpen,
        () => html`
          <div class="scrim" @click=${(event: Event) => void (event.target === event.currentTarget && set(false))}>
            <div id="profile" class="sheet" role="dialog" aria-modal="true" aria-label=${text('profileTitle')}>
              <header class="sheet-head">
                <div class="grow"><h2>${text('profileTitle')}</h2><p class="dim">${text('profileSubtitle')}</p></div>
                <button id="profile-close" class="round" aria-label=${text('close')} @click=${() => set(false)}>${icon('x')}</button>
              </header>
              <div class="sheet-body">
                <label class="cap" for="profile-name">${text('profileNameLabel')}</label>
                <div class="line-of">
                  <div class="field grow">
                    <input id="profile-name" placeholder=${text('profileNamePlaceholder')} .value=${live(name)}
                      @input=${(event: Event) => {
                        name = (event.target as HTMLInputElement).value;
                      }}
                      @keydown=${(event: KeyboardEvent) => onEnter(event, save)} />
                  </div>
                  <button id="profile-save" class="btn is-main" ?disabled=${isSaving} @click=${save}>${text(label)}</button>
                </div>
                <p class="cap">${text('profileOutputLabel')}</p>
                ${selectView('profile-output', labels.languageOptions('output'), choices.value('output'), (code) => choices.setPick('output', code))}
                <p class="ss">${text('profileOutputHint')}</p>
                <p class="cap">${text('profileAccountLabel')}</p>
                <p id="profile-email">${accountMail(account.state()) || '—'}</p>
              </div>
            </div>
          </div>`,
      ),
  };
}
