/*
 * Shows one journal entry with its editable text, the original wording, and lists that rewrite it
 * in another tone or for another audience or role. What is stored here is the entry's id; the
 * entry is looked up in the journal at each use, and typing goes straight to the journal, so the
 * edited text is not held by this view. Saving, rewriting and adding a word follow one pattern:
 * set a mark, redraw, await the engine, then redraw with the outcome.
 */
import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { WRITTEN_TONES } from '../../shared/choices';
import type { HistoryEntry } from '../../shared/journal';
import type { TextKey } from '../../texts';
import type { ChoiceList } from '../engine/choices';
import { ask } from '../kit/ask';
import { countWords } from '../kit/count-words';
import { voiceOfEntry } from '../panels/voice-card';
import { createCardPlace } from './card-place';
import { diffPair, renderDiff } from './diff';
import { fitTextBox } from './result-view';
import { chipsView, icon, type Sheet, when } from './sheet';
import { unusualWords } from './unusual-words';

const COPIED_MS = 1800;
const SAVED_MS = 1500;

/** One dictation: its text to be corrected, what was said, and other ways to write it. */
export function createHistoryDetail(sheet: Sheet) {
  const { engine, api, text, plural, redraw, afterDrawing } = sheet;
  const { choices, labels, result } = engine;
  const { dictionary, journal } = engine.records;
  const voiceCard = createCardPlace(sheet);
  // Empty means that no entry is open. An id that the journal no longer finds makes `item`
  // undefined, which the history panel treats the same as closed.
  let id = '';
  let showsChanges = false;
  let rewriting = false;
  let saving = false;
  let told: { key: 'copied' | 'saved'; timer: ReturnType<typeof setTimeout> } | null = null;
  /** As they were offered when the entry was opened; the dictionary learns some of them meanwhile. */
  let offered: readonly string[] = [];
  const words = new Map<string, 'asked' | 'added'>();

  const item = () => (id ? journal.find(id) : undefined);
  const box = () => document.querySelector<HTMLTextAreaElement>('#history-text');
  // The box is fitted after the drawing, since before it the element may be missing or still hold
  // the old text.
  const refit = () => afterDrawing(() => fitTextBox(box()));

  function open(entry: HistoryEntry) {
    id = entry.id;
    showsChanges = false;
    offered = unusualWords(entry.raw_text ?? '', dictionary.dictionaryTerms());
    words.clear();
    // Closed before the next card is opened, so the recording of the previous entry does not stay
    // beside an entry that has none.
    voiceCard.close();
    if (entry.voice) voiceCard.open(voiceOfEntry(engine, entry));
    redraw();
    refit();
    afterDrawing(() => document.querySelector('#history-detail')?.scrollTo(0, 0));
  }

  function close() {
    id = '';
    voiceCard.close();
    redraw();
  }

  /** A button that has done its job says so on itself. */
  function tell(key: 'copied' | 'saved', ms: number) {
    // One message stands at a time, and its timer must not end the next one. If "copied" is shown
    // at 0 ms and "saved" at 1000 ms, the first timer would wipe the second message at 1800 ms
    // instead of letting it stand until 2500 ms.
    clearTimeout(told?.timer);
    const timer = setTimeout(() => {
      told = null;
      redraw();
    }, ms);
    told = { key, timer };
    redraw();
  }

  async function copy(entry: HistoryEntry) {
    await ask(() => api.copyToClipboard(journal.textOf(entry)));
    tell('copied', COPIED_MS);
  }

  async function save(entry: HistoryEntry) {
    // While this is set the save button is drawn disabled, so a second click does not start
    // another save.
    saving = true;
    redraw();
    const answer = await journal.saveHistoryEdit(entry.id, journal.textOf(entry));
    saving = false;
    // A 401 shows no notice here, unlike the other failures.
    if (answer.ok) tell('saved', SAVED_MS);
    else if (answer.status !== 401) engine.showNotice(text('historySaveFailed'), true);
    redraw();
  }

  async function rewrite() {
    const entry = item();
    // Gives up when the entry has gone, when a rewrite from here is still running, or when the
    // engine's result reports a restyle of its own.
    if (!entry || rewriting || result.restyleBusy()) return;
    rewriting = true;
    redraw();
    // Kept from before the await: the pick can change while the rewrite runs, and
    // `noteRoleApplied` has to be told the role that was sent.
    const role = choices.value('role');
    // The entry's own target language goes before the current pick, so a changed output language
    // does not carry an old entry over into it.
    const { outcome, roleApplied } = await journal.restyleHistoryItem(entry, {
      sourceLanguage: choices.value('source'),
      outputLanguage: entry.target_lang || choices.value('output'),
      tone: choices.value('tone'),
      audience: choices.value('audience'),
      role,
    });
    rewriting = false;
    result.noteRoleApplied({ roleApplied }, role);
    if (outcome === 'failed') engine.showNotice(text('historyRestyleFailed'), true);
    redraw();
    refit();
  }

  async function addWord(word: string) {
    words.set(word, 'asked');
    redraw();
    const answer = await dictionary.addWord(word);
    // A word that the dictionary already knew counts as added, with a notice. A full dictionary or
    // a failure removes the mark instead, which makes the chip clickable again.
    const isThere = answer.ok && answer.outcome !== 'full';
    if (isThere) words.set(word, 'added');
    else words.delete(word);
    if (answer.ok && answer.outcome === 'full') engine.showNotice(text('wdDictFull'), true);
    if (answer.ok && answer.outcome === 'known') engine.showNotice(text('wdDictAlready'));
    redraw();
  }

  function choice(list: ChoiceList, label: TextKey, values?: readonly string[]) {
    const rows = choices.rows(list).filter(({ value }) => !values || values.includes(value));
    const options = rows.map((row) => ({ value: row.value, label: labels.optionLabel(list, row) }));
    // The pick is set first, because `rewrite` reads tone, audience and role from `choices` rather
    // than taking them as arguments.
    const choose = (value: string) => {
      choices.setPick(list, value);
      rewrite();
    };
    return html`<p class="cap">${text(label)}</p>${chipsView(options, choices.value(list), choose)}`;
  }

  function headLine({ created_at, final_text, raw_text }: HistoryEntry) {
    const time = new Date(created_at);
    const language = engine.language.uiLang();
    const day = { day: 'numeric', month: 'short' } as const;
    const clock = { hour: 'numeric', minute: '2-digit' } as const;
    // An unreadable date leaves the place blank instead of printing "Invalid Date". This local
    // `when` hides the imported helper of the same name inside this method.
    const when = Number.isNaN(time.getTime())
      ? ''
      : `${time.toLocaleDateString(language, day)} · ${time.toLocaleTimeString(language, clock)}`;
    const count = countWords(final_text || raw_text || '');
    return html`
      <span class="cap">${when}</span>
      <span class="count grow">${plural('ntWordsP', count)}</span>`;
  }

  const tab = (label: TextKey, changes: boolean) => html`
    <button class=${showsChanges === changes ? 'is-on' : ''} @click=${() => {
      showsChanges = changes;
      redraw();
      refit();
    }}>${text(label)}</button>`;

  // `live` compares with what the box really holds, not with what was last drawn. Without it lit
  // could skip setting a text that equals the last drawn one, although typing has changed the box
  // since.
  const textView = (entry: HistoryEntry) =>
    showsChanges
      ? html`<div class="card spoken-text res-card">${renderDiff(entry.raw_text, journal.textOf(entry), text('diffNone'))}</div>`
      : html`
        <div class="card res-card ${rewriting ? 'is-busy' : ''}">
          <textarea id="history-text" .value=${live(journal.textOf(entry))} @input=${() => {
            journal.editText(entry.id, box()?.value ?? '');
            redraw();
            refit();
          }}></textarea>
        </div>`;

  // A word has no state until it is clicked. Both `asked` and `added` disable its chip, so the
  // same word is not sent twice while an answer is pending.
  const wordChip = (word: string) => {
    const state = words.get(word);
    return html`
      <button class="chip ${state === 'added' ? 'is-on' : ''}" ?disabled=${state !== undefined} @click=${() => addWord(word)}>
        ${state === 'added' ? text('historyWordAdded').replace('%1$s', word) : `+ ${word}`}
      </button>`;
  };

  function view(entry: HistoryEntry) {
    // The test is for undefined and not for a falsy value, so a text that was emptied still counts
    // as unsaved and can be saved.
    const isSaved = journal.unsavedText(entry.id) === undefined;
    return html`
      <section id="history-detail">
        <header class="line-of">
          <button class="round is-sm" aria-label=${text('close')} @click=${close}>${icon('x')}</button>${headLine(entry)}
        </header>
        <div class="line-of">
          <span class="cap grow">${text('historyFinalText')}</span>
          ${when(
            diffPair({ raw: entry.raw_text ?? '', styled: entry.final_text ?? '', corrected: '' }),
            () => html`<div class="seg">${tab('diffResult', false)}${tab('diffChanges', true)}</div>`,
          )}
        </div>
        ${textView(entry)}
        <p class="ss">${text('historyLearning')}</p>
        <div class="line-of">
          <button id="history-copy" class="btn" @click=${() => copy(entry)}>${text(told?.key === 'copied' ? 'copiedShort' : 'historyCopy')}</button>
          <button id="history-voice" class="btn" @click=${() => voiceCard.toggle(voiceOfEntry(engine, entry))}>${text('historyVoice')}</button>
          <button id="history-save" class="btn is-main" ?disabled=${isSaved || saving} @click=${() => save(entry)}>
            ${text(told?.key === 'saved' ? 'historySaved' : 'historySave')}
          </button>
        </div>
        ${voiceCard.host}
        <p class="cap">${text('historyOriginal')}</p>
        <p class="spoken-text">${entry.raw_text}</p>
        ${choice('tone', 'resultToneLabel', WRITTEN_TONES)}
        ${choice('audience', 'resultAudienceLabel')}
        ${choice('role', 'resultRoleLabel')}
        ${when(offered.length > 0, () => html`<p class="cap">${text('historyAddWords')}</p><div class="chips">${offered.map(wordChip)}</div>`)}
      </section>`;
  }

  return { item, open, close, view };
}
