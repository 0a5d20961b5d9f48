import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { onEnter } from '../kit/fields';
import { fillText } from '../kit/i18n';
import { reasonOf } from '../kit/reason';
import { createPersonaCard } from './persona-card';
import { icon, type Sheet, when } from './sheet';
import { createTraitsSection } from './traits-section';

/** What was learned of the person's way of writing, and what they can do with it. */
export function createYouPanel(sheet: Sheet) {
  const { engine, text, plural, redraw } = sheet;
  const { records, panels, showNotice } = engine;
  const { passport, dictionary, persona, traits } = records;
  const { style } = records.insights;
  const traitsSection = createTraitsSection(sheet);
  const personaCard = createPersonaCard(sheet);
  let phrase = '';
  /** The file dialog is open, or its file on the way. */
  let moving: 'export' | 'import' | null = null;

  const refuse = (answer: { status?: number; message?: string }) => {
    if (answer.status !== 401) showNotice(reasonOf(answer, text('voicePassportError')), true);
  };

  async function teach() {
    const typed = phrase;
    const word = typed.trim();
    if (!word) return;
    phrase = '';
    redraw();
    const answer = await dictionary.addWord(word);
    const isKept = answer.ok && answer.outcome !== 'full';
    if (!isKept && !phrase) phrase = typed;
    redraw();
    if (!answer.ok) return refuse(answer);
    if (answer.outcome === 'full') return showNotice(text('wdDictFull'), true);
    if (answer.outcome === 'known') return showNotice(text('wdDictAlready'));
    showNotice(fillText(text('historyWordAdded'), word));
    style.load();
  }

  async function during<Result>(kind: 'export' | 'import', work: Promise<Result>): Promise<Result> {
    moving = kind;
    redraw();
    const result = await work;
    moving = null;
    redraw();
    return result;
  }

  async function exportPassport() {
    const answer = await during('export', passport.exportPassport());
    if (answer.ok) showNotice(fillText(text('voiceExportDone'), answer.path));
    else if (!('cancelled' in answer)) refuse(answer);
  }
  async function importPassport() {
    const answer = await during('import', passport.importPassport());
    if (answer.ok) showNotice(fillText(text('voiceImportDone'), answer.imported));
    else if ('badFile' in answer) showNotice(text('voiceImportBad'), true);
    else if (!('cancelled' in answer)) refuse(answer);
  }
  async function forget() {
    const question = {
      title: text('voiceForgetTitle'),
      body: text('voiceForgetBody'),
      confirm: text('voiceForgetAction'),
    };
    if (!(await engine.murvoConfirm(question))) return;
    const answer = await passport.forgetVoice();
    if (answer.ok) showNotice(text('voiceForgetDone'));
    else refuse(answer);
  }

  function summary() {
    const profile = style.value();
    const { edits_count: edits = 0, avg_words = 0, dictionary_terms = 0 } = profile?.facts ?? {};
    // Without corrections the service has only a placeholder, and not in the person's language.
    const told = (edits > 0 && profile?.summary) || text('voiceDnaDefault');
    return html`
      <section class="card">
        <p class="line-of"><span class="cap grow">${text('voiceDnaLabel')}</span>${when(profile, () => html`<span class="kbd">${text('voiceDnaBadge')}</span>`)}</p>
        <h3 id="style-summary">${profile ? told : '—'}</h3>
        ${when(profile, () => html`<p class="dim">${fillText(text('voiceDnaFacts'), edits)}</p>`)}
        <p class="line-of"><span class="grow">${text('voiceFactAvg')}</span><b>${profile ? plural('ntWordsP', avg_words) : '—'}</b></p>
        <p class="line-of"><span class="grow">${text('voiceFactTerms')}</span><b id="dna-terms">${profile ? plural('ntWordsP', dictionary_terms) : '—'}</b></p>
        <div class="field">
          <input id="teach-input" spellcheck="false" placeholder=${text('voiceTeachHint')} aria-label=${text('voiceTeachHint')} .value=${live(phrase)}
            @input=${(event: Event) => {
              phrase = (event.target as HTMLInputElement).value;
            }}
            @keydown=${(event: KeyboardEvent) => onEnter(event, teach)} />
          <button id="teach-send" class="round is-sm" title=${text('voiceTeachSend')} aria-label=${text('voiceTeachSend')} @click=${teach}>${icon('enter')}</button>
        </div>
        ${when(style.hasFailed(), () => html`<p id="you-message" class="dim" role="status">${text('voiceLoadError')}</p>`)}
      </section>`;
  }

  const ownership = () => html`
    <section class="card">
      <h2 class="cap">${text('voiceOwnSection')}</h2>
      <p class="dim">${text('voiceOwnBody')}</p>
      <div class="line-of">
        <button id="voice-export" class="btn is-sm is-main" ?disabled=${moving === 'export'} @click=${exportPassport}>${text('voiceExport')}</button>
        <button id="voice-import" class="btn is-sm" ?disabled=${moving === 'import'} @click=${importPassport}>${text('voiceImport')}</button>
        <button id="voice-forget" class="btn is-sm is-danger" @click=${forget}>${text('voiceForget')}</button>
      </div>
    </section>`;

  panels.whenEntering((panel) => {
    if (panel !== 'you') return;
    style.load();
    persona.loadPersona();
    traits.loadTraits();
  });
  const isEdited = () => personaCard.isEdited() || phrase !== '' || traits.quiz() !== null;
  panels.busyWhile('you', isEdited, isEdited);
  style.onChange(redraw);

  return {
    view: () => html`
      <h1>${text('yourStyle')}</h1>
      <div class="you">
        <div>${summary()} ${traitsSection.view()}</div>
        <div>${personaCard.view()} ${ownership()}</div>
      </div>`,
    hasQuiz: () => traits.quiz() !== null,
    quizView: traitsSection.quizView,
    closeQuiz: traitsSection.closeQuiz,
  };
}
