import { html } from 'lit-html';
import type { TextKey } from '../../texts';
import { accountMail } from '../engine/account';
import { ask } from '../kit/ask';
import { icon, type Sheet, switchView, when } from './sheet';
import { createTraitNudge } from './trait-nudge';

export interface MenuActions {
  openLanguages(): void;
  openDictionary(): void;
  openProfile(): void;
}

type Menu = 'account' | 'main' | 'bell';

/** The account's chip, the bell and the main menu. One of them is open at most. */
export function createMenus(sheet: Sheet, actions: MenuActions) {
  const { engine, api, text, redraw } = sheet;
  const { account, choices, pickers } = engine;
  let open: Menu | null = null;

  function set(next: Menu | null) {
    if (next === open) return;
    open = next;
    if (next === 'main' && !pickers.modelsKnown()) pickers.loadModels();
    redraw();
  }

  const nudge = createTraitNudge(sheet, () => set(null));

  /** The next screen never opens over a live menu. */
  const go = (action: () => unknown) => () => {
    set(null);
    setTimeout(action);
  };

  document.addEventListener('click', (event) => {
    // A pressed button may be gone from the menu by now.
    const isInside = event.composedPath().some((at) => at instanceof Element && at.matches('.menu-of'));
    if (!isInside) set(null);
  });

  const item = (id: string, label: TextKey, action: () => unknown, detail: unknown = null) => html`
    <button id=${id} class="opt" @click=${go(action)}><span class="grow">${text(label)}${detail}</span></button>`;
  const opener = (id: string, menu: Menu, label: string, content: unknown) => html`
    <button id=${id} class="btn is-sm is-quiet" aria-label=${label} aria-expanded=${open === menu}
      @click=${() => set(open === menu ? null : menu)}>${content}</button>`;

  function accountView() {
    const state = account.state();
    const mail = accountMail(state);
    const isGuest = state?.account?.anonymous === true;
    if (!mail && !isGuest) return null;
    const chip = html`<span id="account-ava" class="ava">${mail.charAt(0) || '·'}</span><span id="account-mail">${mail || text('submitSignin')}</span>`;
    return html`
      <div id="account-chip-wrap" class="menu-of">
        ${opener('account-chip', 'account', text('accountSection'), chip)}
        ${when(
          open === 'account',
          () => html`
            <div id="account-menu" class="menu">
              ${when(mail, () => html`<p id="account-menu-mail" class="cap">${mail}</p>`)}
              ${item('account-menu-settings', 'settings', () => engine.showPanel('settings'))}
              ${
                // Not signed out first: what was dictated without an account joins the one that is signed into.
                isGuest
                  ? item('account-menu-signin', 'submitSignin', () => engine.showPanel('auth'))
                  : item('account-menu-logout', 'logOut', () => ask(() => api.logout()))
              }
            </div>`,
        )}
      </div>`;
  }

  const bellView = () => html`
    <div class="menu-of">
      ${opener('bell', 'bell', text('notifications'), html`${icon('bell')}${when(nudge.isDue(), () => html`<i id="bell-dot" class="dot"></i>`)}`)}
      ${when(
        open === 'bell',
        () => html`
          <div id="bell-panel" class="menu">
            <p class="cap line-of">
              <span class="grow">${text('notifications')}</span>
              ${when(nudge.isDue(), () => html`<button id="bell-clear" class="link" @click=${account.dismissTraitNudge}>${text('clearAll')}</button>`)}
            </p>
            ${nudge.isDue() ? nudge.view() : html`<p id="bell-empty" class="opt">${text('noNotifications')}</p>`}
          </div>`,
      )}
    </div>`;

  const modelsView = () => html`
    <p class="cap">${text('menuModel')}</p>
    <div id="mm-models" class="mm-models">
      ${pickers.modelFamilies().map(({ id, name, note }) => {
        const isOn = choices.value('model') === id;
        return html`
          <button class="fam mm-model ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => choices.setPick('model', id)}>
            <b>${name}</b><small>${note ?? ''}</small>
          </button>`;
      })}
    </div>`;

  function mainView() {
    const { from, to } = choices.pairLabels();
    const isPrivate = account.settings().privateByDefault === true;
    return html`
      <div class="menu-of">
        ${opener('panel-menu', 'main', text('menuSettings'), icon('list'))}
        ${when(
          open === 'main',
          () => html`
            <div id="main-menu" class="menu">
              ${item('mm-voice', 'menuVoice', () => engine.showPanel('voice'), html`<small>${text('menuVoiceHint')}</small>`)}
              ${item('mm-languages', 'menuLanguages', actions.openLanguages, html`<small id="mm-lang-pair">${from} ⇄ ${to}</small>`)}
              ${item('mm-search', 'menuSearch', () => engine.showPanel('history'))}
              ${item('mm-dictionary', 'menuDictionary', actions.openDictionary)}
              ${item('mm-notes', 'menuNotes', () => engine.showPanel('notes'))}
              <div class="opt">
                <span class="grow">${text('menuPrivate')}<small>${text('menuPrivateHint')}</small></span>
                ${switchView('mm-private', text('menuPrivate'), isPrivate, (on) => account.saveSettings({ privateByDefault: on }))}
              </div>
              ${modelsView()}
              <hr />
              ${item('mm-profile', 'menuProfile', actions.openProfile)}
              ${item('mm-settings', 'menuSettings', () => engine.showPanel('settings'))}
            </div>`,
        )}
      </div>`;
  }

  return {
    isMenuOpen: () => open === 'main',
    /** Tells whether there was one to close. */
    close(): boolean {
      const wasOpen = open !== null;
      set(null);
      return wasOpen;
    },
    view: () => html`${mainView()} ${accountView()}`,
    bellView,
  };
}
