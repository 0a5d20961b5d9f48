import { html, type TemplateResult } from 'lit-html';
import { type LanguageRow, MURVO_SAMPLES, MURVO_SPEAK, MURVO_UI_LANGUAGES, MURVO_WRITE } from '../../shared/languages';
import type { TextKey } from '../../texts';
import { ask } from '../kit/ask';
import { type Sheet, selectView, when } from './sheet';

const DEFAULT_HOTKEY = 'Control+Space';
const CONSENT_STEP = 3;

const sampleOf = (...codes: string[]) => codes.map((code) => MURVO_SAMPLES[code]).find((sample) => sample);
const nameIn = (table: readonly LanguageRow[], code: string) => {
  const row = table.find(([known]) => known === code);
  return row ? row[2] || row[1] : code;
};

/** The first launch, slide by slide. Nothing is stored before its last press. */
export function createWelcome({ engine, api, text, redraw }: Sheet) {
  const { account, choices, environment, labels, language } = engine;
  let onbStep = 0;
  let speak: string | null = null;
  let write: string | null = null;

  const spoken = () => speak ?? choices.value('source');
  const written = () => write ?? choices.value('output');

  function example() {
    const from = spoken() === 'auto' ? language.uiLang() : spoken();
    const to = written() || from;
    // "Detect automatically" in one word.
    const speaks = spoken() === 'auto' ? (text('autoDetect').split(' ')[0] ?? '') : nameIn(MURVO_SPEAK, from);
    const writes = written() ? nameIn(MURVO_WRITE, to) : nameIn(MURVO_SPEAK, from);
    return html`
      <div class="card demo">
        <p id="demo-speak-label" class="cap">${speaks}</p><p id="demo-said" class="dim">${sampleOf(from, language.uiLang(), 'en')?.spoken}</p>
        <p id="demo-write-label" class="cap">${writes}</p><p id="demo-written">${sampleOf(to, 'en')?.written}</p>
      </div>`;
  }

  const titles = (title: TextKey, sub: TextKey) => html`<h1>${text(title)}</h1><p class="dim">${text(sub)}</p>`;
  const consent = (title: TextKey, body: TextKey) =>
    html`<li><b>${text(title)}</b><p class="dim">${text(body)}</p></li>`;
  const openPrivacy = () => ask(() => api.openExternal(`${account.settings().apiBaseUrl}/privacy`));

  const slides: readonly (() => TemplateResult)[] = [
    () => html`
      <svg class="hero" aria-hidden="true"><use href="#ribbon" /></svg>
      <h1>${text('welcomeTitle1')}<br />${text('welcomeTitle2')}</h1><p class="dim">${text('welcomeSub')}</p>`,
    () => html`
      ${titles('uiLangTitle', 'uiLangSub')}
      <div id="ui-lang-grid" class="chips">
        ${MURVO_UI_LANGUAGES.map(([code, name, flag]) => {
          const isOn = code === language.uiLang();
          return html`
            <button class="chip lang-tile ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => language.applyI18n(code)}>
              <span class="tile-flag">${flag}</span>${name}
            </button>`;
        })}
      </div>`,
    () => html`
      ${titles('langsTitle', 'langsSub')}
      <div class="line-of">
        <label>${text('iSpeak')} ${selectView('welcome-speak', labels.languageOptions('source'), spoken(), (code) => {
          speak = code;
          redraw();
        })}</label>
        <label>${text('writeIn')} ${selectView('welcome-write', labels.languageOptions('output'), written(), (code) => {
          write = code;
          redraw();
        })}</label>
      </div>
      ${example()}<p class="dim">${text('changeLater')}</p>`,
    () => html`
      <p class="cap">${text('consentEyebrow')}</p><h1>${text('consentTitle')}</h1>
      <ul class="consent-list">
        ${consent('consentAudioTitle', 'consentAudioBody')} ${consent('consentTextTitle', 'consentTextBody')}
        ${consent('consentControlTitle', 'consentControlBody')}
      </ul>
      <button id="consent-privacy" class="link" @click=${openPrivacy}>${text('consentPrivacy')}</button>`,
    () => html`
      ${titles('howTitle', 'howSub')}
      <div class="card demo"><p class="typed">${text('howTyped')}</p></div>
      <ol>
        <li><span id="onb-hotkey" class="kbd">${environment.lastEnv()?.hotkeyActive || account.settings().globalShortcut || DEFAULT_HOTKEY}</span> ${text('howStep1')}</li>
        <li>${text('howStep2')}</li>
        <li>${text('howStep3')}</li>
      </ol>`,
  ];

  async function finish() {
    await account.saveSettings({
      uiLanguage: language.uiLang(),
      sourceLanguage: spoken(),
      defaultOutputLanguage: written(),
      welcomed: true,
    });
    const state = await ask(() => api.getState());
    if (state) engine.applyState(state);
  }

  function move(by: 1 | -1) {
    if (onbStep + by === slides.length) return finish();
    onbStep += by;
    redraw();
  }

  const nextLabel = () => {
    if (onbStep === CONSENT_STEP) return text('consentAgree');
    return text(onbStep === slides.length - 1 ? 'getStarted' : 'continue');
  };

  return () => html`
    <div class="welcome">
      <div class="onb-slide">${slides[onbStep]?.()}</div>
      <footer class="line-of">
        ${when(onbStep > 0, () => html`<button id="onb-back" class="btn is-lg" @click=${() => move(-1)}>${text('back')}</button>`)}
        <span id="onb-dots" class="grow">${slides.map((_slide, index) => html`<i class="onb-dot ${index === onbStep ? 'is-active' : ''}"></i>`)}</span>
        <button id="onb-next" class="btn is-lg is-main" @click=${() => move(1)}>${nextLabel()}</button>
      </footer>
    </div>`;
}
