/*
 * Draws the whole settings panel and turns each changed control into a save of just that one
 * field. `createSettingsPanel` is called once and returns the drawing function, which reads
 * account, hotkey, microphones and language anew on every call. The panel holds no state of its
 * own, so a control shows a new value only once the engine has it and the window is drawn again.
 * The helpers nest: `card` wraps rows, and `row` puts a title and detail beside a control such as
 * a button, select or switch.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { MURVO_UI_LANGUAGES } from '../../shared/languages';
import type { PublicSettings } from '../../shared/settings';
import { type WebPage, webAddress } from '../../shared/web-pages';
import type { TextKey } from '../../texts';
import { accountMail } from '../engine/account';
import { ask } from '../kit/ask';
import type { createFavouritesSheet } from './favourites-sheet';
import { readinessView } from './readiness';
import { sceneView } from './scenes';
import { type Sheet, selectView, switchView } from './sheet';

/**
 * Maps each key to itself if its type is boolean and to `never` otherwise, then takes the union of
 * the results. `toggle` therefore refuses a key whose setting is not a boolean, and `-?` keeps
 * `undefined` out of the union.
 */
type Switch = {
  [Key in keyof PublicSettings]-?: PublicSettings[Key] extends boolean ? Key : never;
}[keyof PublicSettings];

/** What stands in place of a setting that was never stored. */
const ON_BY_DEFAULT: readonly Switch[] = ['pushToTalk', 'showOverlay', 'playSounds', 'restoreClipboard'];

/**
 * The keys are the stored values and also scene names for `sceneView`. The capitalised values
 * complete text keys: 'Type' gives `setInsertType` and `setInsertModeType`, so a new mode needs
 * both texts and a scene.
 */
const INSERT_MODES = { paste: 'Paste', type: 'Type', copy: 'Copy' } as const;
/**
 * `Object.hasOwn` rejects inherited names such as 'toString', which `in` would let through.
 */
const isInsertMode = (mode: string | undefined): mode is keyof typeof INSERT_MODES =>
  Object.hasOwn(INSERT_MODES, mode ?? '');

/**
 * Stored value on the left, key of its label on the right.
 */
const THEMES = { light: 'themeLight', dark: 'themeDark', system: 'themeSystem' } as const;

export function createSettingsPanel(sheet: Sheet, favourites: ReturnType<typeof createFavouritesSheet>) {
  const { engine, api, text } = sheet;
  const { account, accountData, environment, hotkey, language, microphones } = engine;
  // Only the changed fields are handed over, so a control cannot overwrite another setting with an
  // old value.
  const save = (changed: Partial<PublicSettings>) => account.saveSettings(changed);

  const row = (title: TextKey, detail: string, control: unknown) => html`
    <div class="row">
      <span class="grow"><span class="tt">${text(title)}</span><span class="ss">${detail}</span></span>${control}
    </div>`;
  const button = (id: string, label: unknown, act: () => unknown, classes = '') => html`
    <button id=${id} class="btn is-sm ${classes}" @click=${act}>${label}</button>`;
  const toggle = (id: string, setting: Switch, title: TextKey, detail: TextKey) => {
    const stored = account.settings()[setting];
    // Only an explicit `false` turns off a setting from the list, and only an explicit `true`
    // turns on any other. With nothing stored, `playSounds` is on and `launchAtLogin` is off.
    const isOn = ON_BY_DEFAULT.includes(setting) ? stored !== false : stored === true;
    return row(
      title,
      text(detail),
      switchView(id, text(title), isOn, (on) => save({ [setting]: on })),
    );
  };
  const card = (title: TextKey, ...rows: TemplateResult[]) => html`
    <section class="card"><h2 class="cap">${text(title)}</h2>${rows}</section>`;

  function hotkeyButton() {
    // The hotkey reported as active goes before the stored one. `||` also skips an empty string,
    // so the stored shortcut is used then.
    const stored = environment.lastEnv()?.hotkeyActive || account.settings().globalShortcut;
    // While a new hotkey is being captured, the prompt replaces the label; otherwise an empty
    // label falls back to the text for "unset".
    const label = hotkey.capturing() ? text('setHotkeyPress') : language.hotkeyLabel(stored) || text('setHotkeyUnset');
    return button('hotkey-capture', label, hotkey.toggle);
  }

  function insertMode() {
    const stored = account.settings().insertMode;
    // A missing or unknown mode is shown as 'paste', but nothing is saved until the person
    // chooses.
    const mode = isInsertMode(stored) ? stored : 'paste';
    // The entry `type: 'Type'` becomes the value 'type' with the text of `setInsertModeType`.
    const modes = Object.entries(INSERT_MODES).map(([value, name]) => ({ value, label: text(`setInsertMode${name}`) }));
    const choose = (insertMode: string) => save({ insertMode });
    // The picture takes the same `mode` as the select, so the two cannot disagree.
    return html`
      ${row('setInsert', text(`setInsert${INSERT_MODES[mode]}`), selectView('set-insert-mode', modes, mode, choose))}
      <div id="insert-mode-preview">${sceneView(mode)}</div>`;
  }

  function accountRow() {
    const state = account.state();
    // Before the account state is there this is false, so the row shows a dash and the account
    // button rather than the guest's sign-in.
    const isGuest = state?.account?.anonymous === true;
    // A guest has no account page to open and is taken to the sign-in panel inside the window
    // instead.
    const act = () => (isGuest ? engine.showPanel('auth') : ask(() => api.openAccount()));
    return html`
      <div class="row">
        <span id="account-email" class="grow">${isGuest ? text('setGuest') : accountMail(state) || '—'}</span>
        ${button('manage-billing', text(isGuest ? 'setSignIn' : 'accountSection'), act)}
      </div>`;
  }

  function supportButton() {
    // The badge is drawn only for a count above zero, so no "0" appears beside the label.
    const unread = engine.records.support.unread();
    const label = html`${text('setSupport')}${unread > 0 ? html`<b id="support-badge" class="num">${unread}</b>` : nothing}`;
    return button('open-support', label, () => engine.showPanel('support'));
  }

  // The address is worked out at the click, with the `apiBaseUrl` that is set at that moment.
  const openPage = (page: WebPage) => ask(() => api.openExternal(webAddress(page, account.settings().apiBaseUrl)));
  // Without a stored theme the 'dark' button is the one marked.
  const theme = () => account.settings().theme ?? 'dark';

  // Runs at every drawing, so whatever is called directly in here should stay cheap and change
  // nothing; changes belong in the click and choose handlers.
  return () => html`
    <div class="set">
      <div class="cols">
        <div>
          ${card(
            'setStartTitle',
            row('setHotkey', text('setHotkeySub'), hotkeyButton()),
            toggle('set-ptt', 'pushToTalk', 'setPtt', 'setPttSub'),
            row(
              'setMic',
              text('setMicSub'),
              selectView(
                'set-mic-device',
                microphones.rows().map(({ id, label }) => ({ value: id, label })),
                microphones.chosen(),
                (preferredMicId) => save({ preferredMicId }),
              ),
            ),
          )}
          ${card(
            'setWritingTitle',
            insertMode(),
            toggle('set-restore-clipboard', 'restoreClipboard', 'setClipboard', 'setClipboardSub'),
            toggle('set-private', 'privateByDefault', 'setPrivate', 'setPrivateSub'),
          )}
          ${card(
            'setWhileTitle',
            toggle('set-overlay', 'showOverlay', 'setPill', 'setPillSub'),
            toggle('set-sounds', 'playSounds', 'setSounds', 'setSoundsSub'),
          )}
        </div>
        <div>
          ${card(
            'setLangTitle',
            row(
              'interface',
              text('setInterfaceSub'),
              selectView(
                'set-ui-language',
                MURVO_UI_LANGUAGES.map(([value, name, flag]) => ({ value, label: `${flag}  ${name}` })),
                language.uiLang(),
                (uiLanguage) => save({ uiLanguage }),
              ),
            ),
            favourites.row(),
            row(
              'themeLabel',
              '',
              html`<div id="theme-seg" class="seg">${Object.entries(THEMES).map(
                ([value, key]) => html`
                  <button class=${theme() === value ? 'is-on' : ''} @click=${() => save({ theme: value })}>${text(key)}</button>`,
              )}</div>`,
            ),
          )}
          ${card(
            'setComputerTitle',
            toggle('set-autostart', 'launchAtLogin', 'setAutostart', 'setAutostartSub'),
            html`<div id="readiness" class="row is-wide">${readinessView(sheet)}</div>`,
            row(
              'setQuit',
              text('setQuitSub'),
              button('do-quit', text('setQuit'), () => ask(() => api.quit())),
            ),
          )}
          ${card(
            'setAccountSection',
            accountRow(),
            row('setSupport', text('setSupportSub'), supportButton()),
            row('setExport', text('setExportSub'), button('do-export', text('setExport'), accountData.exportAccount)),
            row('setImport', text('setImportSub'), button('do-import', text('setImport'), accountData.importAccount)),
            row(
              'signOut',
              text('setLogoutSub'),
              button('do-logout', text('logOut'), () => ask(() => api.logout())),
            ),
            row(
              'setDeleteAccount',
              '',
              button('do-delete-account', text('setDeleteAccount'), accountData.deleteAccount, 'is-danger'),
            ),
            row(
              'setLegal',
              `Murvo ${account.state()?.version ?? ''}`,
              html`
                ${button('open-privacy', text('setPrivacy'), () => openPage('privacy'))}
                ${button('open-terms', text('setTerms'), () => openPage('terms'))}`,
            ),
          )}
        </div>
      </div>
    </div>`;
}
