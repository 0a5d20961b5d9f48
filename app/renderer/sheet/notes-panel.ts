import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { NoteRecord } from '../../shared/notes';
import type { TextKey } from '../../texts';
import { ask } from '../kit/ask';
import { countWords } from '../kit/count-words';
import { localDate, noonOf } from '../kit/day';
import { placeMenu } from '../kit/menu-place';
import { reasonOf } from '../kit/reason';
import { dayBucket, historyTime } from '../panels/times';
import { noteMatches, noteName } from '../records/notes';
import { icon, type Sheet, when } from './sheet';

const SAVE_AFTER_MS = 900;
/** Among fewer nobody has to search. */
const SEARCH_FROM = 5;
const MENU_MARGIN = 8;
const WEEK_DAYS = 7;

/** Notes are looked for by a vague recent time. */
function shelfOf({ pinned }: NoteRecord, time: string): TextKey {
  if (pinned) return 'historySectionPinned';
  const bucket = dayBucket(time);
  if (bucket !== 'historySectionOlder') return bucket;
  const days = (noonOf(localDate()).getTime() - noonOf(localDate(new Date(time))).getTime()) / 86_400_000;
  return Math.round(days) <= WEEK_DAYS ? 'ntWeek' : bucket;
}

/** Texts that the person keeps: the list, and the open one beside it. */
export function createNotesPanel({ engine, api, text, plural, redraw, afterDrawing }: Sheet) {
  const { language, panels, showNotice } = engine;
  const { notes } = engine.records;
  let openId = '';
  let query = '';
  let menu: { id: string; anchor: Element } | null = null;

  const refuse = (answer: { status?: number; message?: string } | null, otherwise: TextKey) => {
    if (answer?.status !== 401) showNotice(reasonOf(answer, text(otherwise)), true);
  };
  const focus = (selector: string) => afterDrawing(() => document.querySelector<HTMLElement>(selector)?.focus());

  const shelf = (note: NoteRecord) => shelfOf(note, notes.touchedAt(note) || note.created_at);
  const sorted = () =>
    [...notes.notes()].sort(
      (one, other) =>
        Number(other.pinned) - Number(one.pinned) || notes.touchedAt(other).localeCompare(notes.touchedAt(one)),
    );

  function openNote(id: string) {
    notes.flushNote();
    openId = id;
    redraw();
  }

  /** The right column never greets anybody with emptiness. */
  function opened(): NoteRecord | undefined {
    const note = notes.find(openId) ?? sorted()[0];
    openId = note?.id ?? '';
    return note;
  }

  /** Gives whether it is open now. */
  async function createNote(body: string): Promise<boolean> {
    const answer = await notes.createNote(body);
    if (answer.ok) openNote(answer.id);
    else refuse(answer, 'ntCreateFailed');
    return answer.ok && notes.find(answer.id) !== undefined;
  }

  async function remove({ id }: NoteRecord) {
    const question = { title: text('ntDelete'), body: text('ntDeleteConfirm'), confirm: text('ntDelete') };
    if (!(await engine.murvoConfirm(question))) return;
    const wasOpen = id === openId;
    const answer = await notes.noteDelete(id);
    if (answer.ok) return;
    if (wasOpen) openNote(id);
    if (answer.status !== 401) showNotice(text('ntDeleteFailed'), true);
  }

  const actions = {
    pin: ({ id }: NoteRecord) => notes.noteTogglePin(id),
    async copy({ body }: NoteRecord) {
      await ask(() => api.copyToClipboard(body));
      showNotice(text('ntCopied'));
    },
    async duplicate({ body }: NoteRecord) {
      if (await createNote(body)) showNotice(text('ntDuplicated'));
    },
    async share({ body }: NoteRecord) {
      const answer = await ask(() => api.shareText(body));
      if (!answer?.ok) refuse(answer, 'genericError');
    },
    delete: remove,
  };
  type Action = keyof typeof actions;
  const labelOf = (action: Action, { pinned }: NoteRecord) => {
    const labels = { copy: 'ntCopy', duplicate: 'ntDuplicate', share: 'ntShare', delete: 'ntDelete' } as const;
    return text(action === 'pin' ? (pinned ? 'ntUnpin' : 'ntPin') : labels[action]);
  };

  function closeNoteMenu(): boolean {
    const wasOpen = menu !== null;
    menu = null;
    if (wasOpen) redraw();
    return wasOpen;
  }

  function openNoteMenu(id: string, { currentTarget }: Event) {
    if (menu?.id === id || !(currentTarget instanceof Element)) return void closeNoteMenu();
    menu = { id, anchor: currentTarget };
    redraw();
    afterDrawing(() => {
      const element = document.querySelector<HTMLElement>('#note-menu');
      if (!menu || !element) return;
      const size = { width: element.offsetWidth, height: element.offsetHeight };
      const room = { width: innerWidth, height: innerHeight };
      const { left, top } = placeMenu(menu.anchor.getBoundingClientRect(), size, room, MENU_MARGIN);
      element.style.left = `${left}px`;
      element.style.top = `${top}px`;
    });
  }

  const menuView = () => {
    const note = menu && notes.find(menu.id);
    if (!note) return nothing;
    return html`
      <div id="note-menu" class="menu">
        ${(['pin', 'copy', 'duplicate', 'share', 'delete'] as const).map(
          (action) => html`
            <button class="opt ${action === 'delete' ? 'is-danger' : ''}" @click=${() => {
              closeNoteMenu();
              actions[action](note);
            }}>${labelOf(action, note)}</button>`,
        )}
      </div>`;
  };

  function cardMeta(note: NoteRecord): string {
    const made = historyTime(note.created_at, language);
    const edited = historyTime(notes.touchedAt(note), language);
    const words = countWords(note.body);
    return [
      made,
      edited && edited !== made ? text('ntEdited').replace('%1$s', edited) : '',
      words ? plural('ntWordsP', words) : '',
    ]
      .filter(Boolean)
      .join(' · ');
  }

  const card = (note: NoteRecord) => html`
    <div class="history-row note-card ${note.id === openId ? 'is-on' : ''}">
      <button class="grow history-open" @click=${() => openNote(note.id)}>
        <b>${when(note.pinned, () => icon('pin'))}${when(note.source_history_id, () => icon('mic'))}<span class="cut">${noteName(note) || text('ntUntitled')}</span></b>
        ${when(note.body.trim(), () => html`<span class="tt">${note.body.trim()}</span>`)}
        <span class="ss">${cardMeta(note)}</span>
      </button>
      <button class="round is-sm note-more" title=${text('ntActions')} aria-label=${text('ntActions')} aria-expanded=${menu?.id === note.id}
        @click=${(event: Event) => openNoteMenu(note.id, event)}>${icon('dots')}</button>
    </div>`;

  const empty = (title: string, line = '') =>
    html`<div id="notes-empty"><b>${title}</b><p class="dim">${line}</p></div>`;

  function listView(all: readonly NoteRecord[]) {
    const failure = notes.failure();
    if (all.length === 0 && failure) return empty(text('genericError'), reasonOf(failure, text('offlineTitle')));
    if (all.length === 0) return notes.isLoaded() ? empty(text('ntEmptyTitle'), text('ntEmptyBody')) : nothing;
    const found = all.filter((note) => noteMatches(note, query));
    if (found.length === 0) return empty(text('ntSearchEmpty'));
    return repeat(
      found,
      ({ id }) => id,
      (note, index) => {
        const before = found[index - 1];
        return html`${when(!before || shelf(before) !== shelf(note), () => html`<h2 class="cap">${text(shelf(note))}</h2>`)} ${card(note)}`;
      },
    );
  }

  function search(next: string) {
    query = next;
    redraw();
  }

  const searchView = () => html`
    <div id="notes-search-wrap" class="line-of">
      <label class="field grow">${icon('search')}
        <input id="notes-search" placeholder=${text('ntSearch')} .value=${live(query)}
          @input=${(event: Event) => search((event.target as HTMLInputElement).value)} />
      </label>
      ${when(
        query,
        () => html`
          <button id="notes-search-clear" class="round is-sm" aria-label=${text('clearAll')} @click=${() => {
            search('');
            focus('#notes-search');
          }}>${icon('x')}</button>`,
      )}
    </div>`;

  function noteMeta({ created_at, body }: NoteRecord): string {
    const made = new Date(created_at);
    const style = { day: 'numeric', month: 'long', year: 'numeric', hour: 'numeric', minute: '2-digit' } as const;
    const isKnown = !Number.isNaN(made.getTime());
    return [
      isKnown ? text('ntCreated').replace('%1$s', made.toLocaleString(language.uiLang(), style)) : '',
      plural('ntWordsP', countWords(body)),
      plural('ntCharsP', body.length),
    ]
      .filter(Boolean)
      .join(' · ');
  }

  const type = (id: string, field: 'title' | 'body') => (event: Event) => {
    const note = notes.find(id);
    if (!note) return;
    const typed = { [field]: (event.target as HTMLInputElement).value };
    notes.editNote(id, { title: note.title, body: note.body, ...typed }, SAVE_AFTER_MS);
    redraw();
  };

  const editor = (note: NoteRecord) => {
    const { id, title, body } = note;
    const leave = () => void notes.flushNote(id);
    return html`
      <section id="note-detail">
        ${keyed(
          id,
          html`
            <label class="field">
              <input id="note-title" maxlength="200" placeholder=${text('ntTitleHint')} aria-label=${text('ntTitleHint')} .value=${live(title)}
                @input=${type(id, 'title')} @blur=${leave} />
            </label>
            <textarea id="note-body" placeholder=${text('ntBodyHint')} aria-label=${text('ntBodyHint')} .value=${live(body)}
              @input=${type(id, 'body')} @blur=${leave}></textarea>`,
        )}
        <p id="note-meta" class="ss">${noteMeta(note)}</p>
        <div class="line-of">
          ${(['pin', 'copy', 'duplicate', 'delete'] as const).map(
            (action) => html`
              <button id="note-${action}" class="btn is-sm ${action === 'delete' ? 'is-danger' : ''}"
                @click=${() => actions[action](note)}>${labelOf(action, note)}</button>`,
          )}
        </div>
      </section>`;
  };

  function view() {
    const all = sorted();
    const words = all.reduce((sum, { body }) => sum + countWords(body), 0);
    const note = opened();
    const stats = text('ntStats').replace('%1$d', String(all.length)).replace('%2$d', String(words));
    return html`
      <header class="line-of">
        <button id="notes-back" class="round" title=${text('back')} aria-label=${text('back')}
          @click=${() => engine.showPanel(panels.cameFrom())}>${icon('left')}</button>
        <h1 class="grow">${text('ntTitle')}</h1><span id="notes-stats" class="count">${all.length > 0 ? stats : ''}</span>
      </header>
      <p class="dim">${text('ntSubtitle')}</p>
      <div class="history is-notes">
        <section @scroll=${closeNoteMenu}>
          <button id="note-new" class="btn" @click=${async () => void ((await createNote('')) && focus('#note-body'))}>
            ${icon('pen')}${text('ntNew')}
          </button>
          ${when(all.length >= SEARCH_FROM, searchView)}
          <div id="notes-list">${listView(all)}</div>
        </section>
        ${note ? editor(note) : nothing}
      </div>`;
  }

  document.addEventListener('click', ({ target }) => {
    if (menu && !(target instanceof Element && target.closest('#note-menu, .note-more'))) closeNoteMenu();
  });
  panels.whenEntering((panel) => void (panel === 'notes' && notes.loadNotes()));
  panels.whenLeaving((panel) => {
    if (panel !== 'notes') return;
    closeNoteMenu();
    notes.flushNote();
  });
  panels.busyWhile('notes', () => notes.isUnsaved());
  notes.onChange(redraw);

  return { view, menuView, closeNoteMenu };
}
