/*
 * Draws the row of round buttons under the typing field and the one panel they share. A button
 * opens its first tab; tabs come in two kinds, lists of choices drawn straight from the engine,
 * and sources whose content is fetched by `load` and kept in `content` until the next load. Each
 * load and each close takes a new turn, so a late answer cannot draw over a tab opened since.
 * Picked texts and words go back through the `TypeField` handed in by the caller, which owns the
 * typed text.
 */
import { html, type TemplateResult } from 'lit-html';
import type { TextKey } from '../../texts';
import type { ChoiceList } from '../engine/choices';
import { ask } from '../kit/ask';
import { latest } from '../kit/latest';
import { reasonOf } from '../kit/reason';
import { icon, type Sheet, when } from './sheet';
import { createVoiceTab } from './voice-tab';

type Source = 'clipboard' | 'dictionary' | 'notes' | 'enrich' | 'solve';
/**
 * A tab carries either `list` or `source`, and the code tells the two apart with `'list' in tab`,
 * so a tab must not have both keys.
 */
type Tab = { label: TextKey } & ({ list: ChoiceList } | { source: Source | 'voice' });

interface Button {
  icon: Parameters<typeof icon>[0];
  tip: TextKey;
  tabs: readonly Tab[];
}

/**
 * The key order is the order of the buttons on screen, and the keys double as element ids. `as
 * const` keeps the literal keys for `FuncButton`, while `satisfies` still checks each entry
 * against `Button`.
 */
const FUNC_TABS = {
  'func-role': {
    icon: 'role',
    tip: 'asLabel',
    tabs: [
      { list: 'audience', label: 'toLabel' },
      { list: 'role', label: 'asLabel' },
      { list: 'tone', label: 'toneLabel' },
      { list: 'model', label: 'modelLabel' },
    ],
  },
  'func-tone': {
    icon: 'sparkle',
    tip: 'toneLabel',
    tabs: [
      { source: 'enrich', label: 'assistBetter' },
      { source: 'solve', label: 'assistSolve' },
    ],
  },
  'func-model': { icon: 'wave', tip: 'voiceLabel', tabs: [{ source: 'voice', label: 'voiceLabel' }] },
  'func-clip': { icon: 'clip', tip: 'clipLabel', tabs: [{ source: 'clipboard', label: 'clipLabel' }] },
  'func-words': {
    icon: 'book',
    tip: 'wordsLabel',
    tabs: [
      { source: 'dictionary', label: 'dictionaryLabel' },
      { source: 'notes', label: 'notesLabel' },
    ],
  },
} as const satisfies Record<string, Button>;

export type FuncButton = keyof typeof FUNC_TABS;
const BUTTONS = Object.keys(FUNC_TABS) as FuncButton[];
/**
 * The first row of a list counts as its default. With rows `a`, `b` and `c`, a value of `b` marks
 * the button as set, while `a` or an empty value does not. Tabs with a source never count.
 */
const isTouched = (button: FuncButton, choices: Sheet['engine']['choices']) =>
  FUNC_TABS[button].tabs.some((tab) => {
    const value = 'list' in tab ? choices.value(tab.list) : '';
    return value !== '' && 'list' in tab && value !== choices.rows(tab.list)[0]?.value;
  });

const MOST_NOTES = 12;
/** Texts often begin alike, so a good part of each is shown. */
const SHOWN_CHARACTERS = 300;
const TIP_CHARACTERS = 400;
/** Less is not worth a growing window. */
const LEAST_OVERFLOW = 8;
const MARGIN = 16;

export interface TypeField {
  value(): string;
  /** Puts a text in place of what was typed, and the caret after it. */
  put(text: string): void;
}

/** The round buttons under the typing field, and the panel that they open. */
export function createFunctions(sheet: Sheet, field: TypeField) {
  const { engine, api, text, redraw, afterDrawing } = sheet;
  const { choices, labels } = engine;
  const { dictionary, notes } = engine.records;
  let funcOpen: FuncButton | null = null;
  let funcTab = 0;
  /** What the open tab has been told; null while it waits. */
  let content: TemplateResult | null = null;
  // The unsaved note outlives the panel: closing it or switching tabs leaves the draft, and a
  // successful save empties it unless it was edited meanwhile.
  let draft = '';
  /** An answer for a tab that was left draws nothing. */
  const turn = latest();

  // `closeFuncPanel` is a function declaration further down and so is already usable here.
  // `field.value` is passed without its object, so an implementation must not depend on `this`.
  const voiceTab = createVoiceTab(sheet, { typed: field.value, sent: closeFuncPanel });
  // Blank parts are dropped before joining: "buy milk " and "today" give "buy milk today", and an
  // empty field gives just "today".
  engine.home.onVoiceText((said, target) => {
    if (target !== 'field' || said === null) return;
    // Asked for while the field was empty; what was typed since stays.
    field.put([field.value().trim(), said].filter(Boolean).join(' '));
    // Opened after `put`, so `typed` already returns the new text by then.
    voiceTab.open();
  });

  const tabs = (): readonly Tab[] => (funcOpen ? FUNC_TABS[funcOpen].tabs : []);
  const emptyLine = (key: TextKey) => html`<p class="func-empty">${text(key)}</p>`;

  // Adds the part of the body hidden by scrolling to the part of the panel that passes the
  // window's edge, margin included. A body 500 high in a 420 box hides 80; a panel ending at 690
  // in a 700 window lacks 690 + 16 - 700 = 6, so the result is 86. A closed panel gives 0.
  function overflowBelow(): number {
    const panel = document.querySelector('#func-panel');
    const body = document.querySelector('#func-panel-body');
    if (!panel || !body) return 0;
    const hidden = Math.max(0, body.scrollHeight - body.clientHeight);
    return Math.round(hidden + Math.max(0, panel.getBoundingClientRect().bottom + MARGIN - innerHeight));
  }

  // The overflow can be measured only once the new content is in the document, hence the wait for
  // the drawing before the window is asked to grow.
  function show(next: TemplateResult | null) {
    content = next;
    redraw();
    afterDrawing(() => {
      const overflow = overflowBelow();
      if (overflow > LEAST_OVERFLOW) ask(() => api.windowGrow(overflow));
    });
  }

  // Does nothing when no panel is open, so the home panel may call it on any move away from rest
  // without a needless redraw or a request to shrink the window.
  function closeFuncPanel() {
    if (!funcOpen) return;
    funcOpen = null;
    voiceTab.close();
    // Ends the turn of a load still under way, so its answer is dropped rather than shown in a
    // panel opened later.
    turn();
    ask(() => api.windowUngrow());
    redraw();
  }

  function take(taken: string) {
    field.put(taken);
    closeFuncPanel();
  }

  const texts = (all: readonly string[]) => html`
    <div class="clip-grid">${all.map(
      (one) => html`
        <button class="func-opt clip-item" title=${one.slice(0, TIP_CHARACTERS)} @click=${() => take(one)}>${one.slice(0, SHOWN_CHARACTERS)}</button>`,
    )}</div>`;

  // A chip appends its word and leaves the panel open, so several can be picked in a row. A blank
  // is added just when the field ends in a non-blank: "good" plus "day" gives "good day", while
  // "good " needs no more.
  const words = (all: readonly string[]) => html`
    <div class="chips word-chips">${all.map(
      (word) => html`
        <button class="chip" @click=${() => field.put(`${field.value().replace(/(\S)$/, '$1 ')}${word}`)}>${word}</button>`,
    )}</div>`;

  async function saveNote() {
    const body = draft.trim();
    if (!body) return;
    const answer = await notes.createNote(body);
    if (!answer.ok) return engine.showNotice(reasonOf(answer, text('genericError')), true);
    // Typing may have gone on while the note was being saved; a draft that differs by now is kept.
    // This comes before `load`, which redraws with whatever the draft holds.
    if (draft.trim() === body) draft = '';
    if (funcOpen === 'func-words') load();
  }

  const draftView = () => html`
    <textarea id="note-draft" class="note-draft" rows="3" placeholder=${text('notePlaceholder')} .value=${draft}
      @input=${(event: Event) => {
        draft = (event.target as HTMLTextAreaElement).value;
      }}></textarea>
    <div class="line-of">
      <button class="btn is-sm" @click=${() => {
        draft = field.value();
        redraw();
      }}>${text('noteFromField')}</button>
      <button class="btn is-sm is-main" @click=${saveNote}>${text('noteSave')}</button>
    </div>`;

  // Typing by `Source` makes the compiler demand a loader for each source. `voice` is not among
  // them because `load` hands it to the voice tab, which has its own view.
  const loaders: Record<Source, () => Promise<TemplateResult>> = {
    async clipboard() {
      const recent = (await ask(() => api.clipboardRecent())) ?? [];
      return recent.length > 0 ? texts(recent) : emptyLine('clipEmpty');
    },
    async dictionary() {
      // The terms are not part of what is returned: `body` draws them from the dictionary at each
      // redraw, and just the frequent words end up in `content`.
      if (dictionary.dictionaryTerms().length === 0) await dictionary.loadDictionary();
      const frequent = (await ask(() => api.frequentWords())) ?? [];
      return html`${when(
        frequent.length > 0,
        () => html`<p class="cap">${text('frequentWords')}</p>${words(frequent)}`,
      )}`;
    },
    async notes() {
      await notes.loadNotes();
      const bodies = notes
        .notes()
        .map(({ body }) => body)
        .filter((body) => body.trim());
      return html`${when(
        bodies.length > 0,
        () => html`<p class="cap">${text('noteRecent')}</p>${texts(bodies.slice(0, MOST_NOTES))}`,
      )}`;
    },
    enrich: () => assist('enrich'),
    solve: () => assist('solve'),
  };

  // Blank text sends no request. A failed call and an answer without items end in the same line;
  // `solve` reads `messages` and `enrich` reads `variants`.
  async function assist(mode: 'enrich' | 'solve') {
    const typed = field.value().trim();
    if (!typed) return emptyLine('assistNeedsText');
    const answer = await ask(() => api.assist(mode, typed));
    const items = answer?.ok ? ((mode === 'solve' ? answer.messages : answer.variants) ?? []) : [];
    if (!answer?.ok || items.length === 0) return emptyLine('assistFailed');
    return html`${when(answer.plan, () => html`<p class="assist-plan">${answer.plan}</p>`)}${texts(items)}`;
  }

  async function load() {
    // The turn is taken before the early returns, so moving to a list or to the voice tab also
    // outdates a load that is still waiting.
    const isCurrent = turn();
    const tab = tabs()[funcTab];
    // Clearing the old content first brings up the waiting lines and keeps one tab's texts from
    // showing under another.
    show(null);
    if (!tab || 'list' in tab) return;
    if (tab.source === 'voice') return voiceTab.open();
    const loaded = await loaders[tab.source]();
    if (isCurrent()) show(loaded);
  }

  function toggleFuncPanel(button: FuncButton) {
    // Read before closing, because `closeFuncPanel` resets `funcOpen`. Clicking the open button
    // therefore just closes it, and clicking another closes the first panel and opens the new one
    // at tab 0.
    const wasOpen = funcOpen === button;
    closeFuncPanel();
    if (wasOpen) return;
    funcOpen = button;
    funcTab = 0;
    load();
  }

  function optionsView(list: ChoiceList) {
    const rows = choices.rows(list);
    if (rows.length === 0) return emptyLine('noOptions');
    return html`<div class="func-options">${rows.map(
      (row) => html`
        <button class="func-opt ${row.value === choices.value(list) ? 'is-on' : ''}" @click=${() => choices.setPick(list, row.value)}>
          ${labels.optionLabel(list, row)}
        </button>`,
    )}</div>`;
  }

  function body(tab: Tab) {
    if ('list' in tab) return optionsView(tab.list);
    const waiting = html`<div class="shim"></div><div class="shim"></div><div class="shim"></div>`;
    const terms = dictionary.dictionaryTerms();
    if (tab.source === 'voice') return voiceTab.view();
    if (tab.source === 'notes') return html`${draftView()}${content}`;
    // Known terms are shown at once, while the frequent words are still loading. With no terms the
    // tab waits, and says that the dictionary is empty once `content` has arrived.
    if (tab.source === 'dictionary' && (content || terms.length > 0)) {
      return html`${terms.length > 0 ? words(terms) : emptyLine('wordsEmpty')}${content}`;
    }
    return content ?? waiting;
  }

  /** The typed word stays until it really is in the dictionary. */
  async function addWord() {
    const word = field.value().trim();
    if (!word) {
      // The empty `put` that follows clears stray blanks and, with the home panel's field, moves
      // the focus there so the word can be typed.
      engine.showNotice(text('newWord'));
      return field.put('');
    }
    const answer = await dictionary.addWord(word);
    if (!answer.ok) engine.showNotice(reasonOf(answer, text('wdDictAddFailed')), true);
    else if (answer.outcome === 'full') engine.showNotice(text('wdDictFull'), true);
    else if (field.value().trim() === word) field.put('');
  }

  async function forgetClipboard() {
    await ask(() => api.clipboardForget());
    if (funcOpen === 'func-clip') load();
  }

  const round = (id: string, name: Parameters<typeof icon>[0], tip: TextKey, act: () => void) => html`
    <button id=${id} class="round is-sm" title=${text(tip)} aria-label=${text(tip)} @click=${act}>${icon(name)}</button>`;

  function panelView() {
    // With no button open `tabs()` is empty and nothing is drawn. The identity test `one === tab`
    // below works because the tab objects in `FUNC_TABS` are made once.
    const tab = tabs()[funcTab] ?? tabs()[0];
    if (!tab) return html``;
    const source = 'source' in tab ? tab.source : '';
    return html`
      <section id="func-panel" class="card">
        <header id="func-tabs" class="line-of">
          ${tabs().map((one, index) => {
            const classes = `func-tab ${one === tab ? 'is-on' : ''}`;
            if (tabs().length === 1) return html`<span class=${classes}>${text(one.label)}</span>`;
            return html`<button class=${classes} @click=${() => {
              funcTab = index;
              load();
            }}>${text(one.label)}</button>`;
          })}
          <span class="grow"></span>
          ${when(source === 'dictionary', () => round('func-panel-add', 'plus', 'addWord', addWord))}
          ${when(source === 'clipboard', () => round('func-panel-trash', 'trash', 'clearAll', forgetClipboard))}
          ${round('func-panel-close', 'x', 'close', closeFuncPanel)}
        </header>
        <div id="func-panel-body">${body(tab)}</div>
      </section>`;
  }

  return {
    toggleFuncPanel,
    closeFuncPanel,
    view: () => html`
      <div class="func-row">
        ${BUTTONS.map((id) => {
          const button = FUNC_TABS[id];
          return html`
            <button id=${id} class="round func ${isTouched(id, choices) ? 'is-set' : ''}" title=${text(button.tip)}
              aria-label=${text(button.tip)} aria-expanded=${funcOpen === id} @click=${() => toggleFuncPanel(id)}>${icon(button.icon, '')}</button>`;
        })}
      </div>
      ${when(funcOpen, panelView)}`,
  };
}
