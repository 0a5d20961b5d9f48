/*
 * Draws the result card and keeps the working copy of its text in `edited`. `renderResult` fills
 * that copy from the current record, so it has to run whenever another record or text arrives;
 * `view` only reads it. The textarea writes each input back, and copying, sending, noting,
 * speaking and saving a correction all take `edited`, so they act on what stands in the box. The
 * closure variables are plain values, so a change to them is followed by `redraw`, and by `refit`
 * where the box may need another height.
 */
import { html } from 'lit-html';
import { WRITTEN_TONES } from '../../shared/choices';
import type { TextKey } from '../../texts';
import type { ChoiceList } from '../engine/choices';
import type { ResultRecord } from '../engine/home';
import { ask } from '../kit/ask';
import { reasonOf } from '../kit/reason';
import { createCardPlace } from './card-place';
import { diffPair, renderDiff } from './diff';
import { chipsView, type Sheet, type View, when } from './sheet';

const TEXT_BOX_MIN = 84;
const COPIED_MS = 1800;
const LEARNED_MS = 1500;

/** Makes a field as tall as the text in it. A hidden one measures nothing. */
export function fitTextBox(box: HTMLElement | null): void {
  // An element without an `offsetParent`, such as one under `display: none`, would report no
  // useful `scrollHeight` and get squeezed to the minimum.
  if (!box?.offsetParent) return;
  // `scrollHeight` is never below the height the box already has, so without this reset the box
  // could grow but not shrink after text is deleted.
  box.style.height = '';
  // A text of 40 px gives a box of 84 px, one of 200 px a box of 200 px.
  box.style.height = `${Math.max(TEXT_BOX_MIN, box.scrollHeight)}px`;
}

/** What became of the words, and everything that can be done with the text. */
export function createResultView(sheet: Sheet) {
  const { engine, api, text, redraw, afterDrawing } = sheet;
  const { choices, home, labels, result } = engine;
  const voiceCard = createCardPlace(sheet);
  let edited = '';
  let showsChanges = false;
  let folds = { said: false, corrected: true };
  let copied = false;
  let learned = false;
  let saving = false;
  // Kept so that another copy can restart the countdown.
  let copyRevertTimer: ReturnType<typeof setTimeout> | undefined;

  const box = () => document.querySelector<HTMLTextAreaElement>('#res-text');
  // Measuring waits for the drawing, because before it the box still holds the former text or may
  // not be in the page at all.
  const refit = () => afterDrawing(() => fitTextBox(box()));
  const complain = (answer: { message?: string } | null | undefined) =>
    engine.showNotice(reasonOf(answer, text('genericError')), true);

  /** The record behind the result is another one, or has another text. */
  function renderResult() {
    // Edits that were not saved are dropped here, and without a record the copy is empty.
    edited = home.resultData()?.styled ?? '';
    showsChanges = false;
    folds = { said: false, corrected: true };
    voiceCard.close();
    redraw();
    refit();
  }

  async function copy() {
    const answer = await ask(() => api.copyToClipboard(edited));
    if (!answer?.ok) return complain(answer);
    copied = true;
    redraw();
    // Without this, copying at 0 ms and again at 1000 ms would take the "copied" label away at
    // 1800 ms instead of 2800 ms.
    clearTimeout(copyRevertTimer);
    copyRevertTimer = setTimeout(() => {
      copied = false;
      redraw();
    }, COPIED_MS);
  }

  async function send(act: (text: string) => Promise<{ ok: boolean; message?: string }>) {
    const answer = await ask(() => act(edited));
    if (!answer?.ok) complain(answer);
  }

  async function keep() {
    // Text of nothing but spaces makes no note.
    if (!edited.trim()) return;
    // `||` turns an empty id into `undefined`, so a result without an id is not passed on as if it
    // had one.
    const { ok } = await engine.records.notes.createNote(edited, home.resultData()?.id || undefined);
    engine.showNotice(text(ok ? 'notesKept' : 'notesKeepFailed'), !ok);
  }

  function speak({ id, to, stored }: ResultRecord) {
    // 'DE' becomes 'de', while 'AUTO' becomes an empty string, which makes the spread below add no
    // `language` at all.
    const language = to === 'AUTO' ? '' : to.toLowerCase();
    // `text` is a function, so the voice card reads the box as it is when it asks, later edits
    // included. `storedText` goes along only when there is an id for it to belong to.
    voiceCard.toggle({
      text: () => edited,
      ...(language && { language }),
      ...(id && { historyId: id, storedText: stored }),
    });
  }

  async function saveCorrection() {
    // The flag disables the button while the answer is awaited, so the same correction is not sent
    // twice.
    saving = true;
    redraw();
    const answer = await result.saveCorrection(edited);
    saving = false;
    learned = answer.ok;
    redraw();
    if (!answer.ok) return complain(answer);
    // Until this runs, `learned` keeps the button on screen as a confirmation, even if the box no
    // longer differs from the record.
    setTimeout(() => {
      learned = false;
      redraw();
    }, LEARNED_MS);
  }

  function rewrite(list: ChoiceList, label: TextKey, values?: readonly string[]) {
    // The chips keep the order of `choices.rows`; `values` only filters them, and without it every
    // row is offered.
    const rows = choices.rows(list).filter(({ value }) => !values || values.includes(value));
    const options = rows.map((row) => ({ value: row.value, label: labels.optionLabel(list, row) }));
    const choose = (value: string) => {
      // The pick is stored first, because `restyleResult` is given no value and has to find it
      // there.
      choices.setPick(list, value);
      result.restyleResult();
    };
    return html`<p class="cap">${text(label)}</p>${chipsView(options, choices.value(list), choose)}`;
  }

  const fold = (name: keyof typeof folds, title: string, body: string) => html`
    <section class="card fold">
      <button class="link" aria-expanded=${folds[name]} @click=${() => {
        folds[name] = !folds[name];
        redraw();
      }}>${title}</button>
      ${when(folds[name], () => html`<p class="spoken-text">${body}</p>`)}
    </section>`;

  // Going back to the result puts a new textarea in the page, which has no fitted height yet,
  // hence the `refit`. While the changes are shown there is no box and `fitTextBox` returns at
  // once.
  const tab = (label: TextKey, isOn: boolean, changes: boolean) => html`
    <button class=${isOn ? 'is-on' : ''} @click=${() => {
      showsChanges = changes;
      redraw();
      refit();
    }}>${text(label)}</button>`;

  function textCard(record: ResultRecord, pair: [string, string] | null) {
    // Without a pair the flag has no effect and the editable text is shown.
    if (showsChanges && pair)
      return html`<div id="res-diff" class="card spoken-text">${renderDiff(...pair, text('diffNone'))}</div>`;
    // A correction needs a record with an id, and any difference counts, even a single space.
    const isCorrected = record.id !== '' && edited !== record.styled;
    return html`
      <div class="card res-card ${result.restyleBusy() ? 'is-busy' : ''}">
        <textarea id="res-text" spellcheck="false" .value=${edited} @input=${() => {
          edited = box()?.value ?? '';
          redraw();
          refit();
        }}></textarea>
        ${when(
          isCorrected || learned,
          () => html`<button id="res-save-correction" class="btn is-sm" ?disabled=${saving || learned} @click=${saveCorrection}>
            ${text(learned ? 'resultCorrectionLearned' : 'resultSaveCorrection')}
          </button>`,
        )}
      </div>`;
  }

  function view(): View {
    const record = home.resultData();
    if (!record) return html``;
    const pair = diffPair(record);
    const language = labels.spokenLanguageLabel(record.language);
    const corrected = record.corrected.trim();
    // Shown only if it adds something: raw "um hallo", corrected "Hallo" and styled "Hello" give a
    // fold, but with styled "Hallo" the corrected text would merely repeat the result.
    const isOther = corrected && corrected !== record.styled.trim() && corrected !== record.raw.trim();
    const button = (id: string, label: TextKey, act: () => unknown, classes = '') => html`
      <button id=${id} class="btn ${classes}" @click=${act}>${text(label)}</button>`;
    return html`
      <div class="line-of">
        <span id="res-written" class="cap grow">${text('resultWritten').replace('%1$s', `${record.from} → ${record.to}`)}</span>
        ${when(
          pair,
          () =>
            html`<div class="seg">${tab('diffResult', !showsChanges, false)}${tab('diffChanges', showsChanges, true)}</div>`,
        )}
      </div>
      ${textCard(record, pair)}
      ${when(record.raw.trim(), () =>
        fold('said', text(record.id ? 'resultSaidIn' : 'resultWroteIn').replace('%1$s', language), record.raw),
      )}
      ${when(isOther, () => fold('corrected', text('resultCorrectedIn').replace('%1$s', language), record.corrected))}
      ${rewrite('tone', 'resultToneLabel', WRITTEN_TONES)}
      ${rewrite('audience', 'resultAudienceLabel')}
      ${rewrite('role', 'resultRoleLabel')}
      <div class="line-of">
        ${button('res-copy', copied ? 'copiedShort' : 'resultCopy', copy, 'is-main')}
        ${button('res-insert', 'resultInsert', () => send(api.insertText))}
        ${button('res-share', 'resultShare', () => send(api.shareText))}
        ${button('res-keep', 'notesKeep', keep)}
        ${button('res-voice', 'vmsgResultButton', () => speak(record))}
        <span class="grow"></span>
        ${button('res-done', 'resultDone', () => engine.setHomeState('idle'))}
      </div>
      ${voiceCard.host}`;
  }

  // Whoever leaves the result calls `leave`, which closes the voice card.
  return { renderResult, refit, view, leave: voiceCard.close };
}
