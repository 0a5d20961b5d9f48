import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { NamedChoice } from '../../../shared/records';
import type { TextKey } from '../../../texts';
import { onEnter } from '../../kit/fields';
import type { Directory } from '../../records/directory';
import { icon, type Sheet, type View, when } from '../sheet';
import { focusOn, keepFocus, retryLine } from './widgets';

export interface DirectoryOptions<Item extends NamedChoice> {
  kind: 'People' | 'Roles';
  entries: Directory<Item>;
  /** What a row is headed with. */
  nameOf?(item: Item): string;
  /** Between the title and the list. */
  extras?(): View;
}

/** The people somebody writes to, or their roles: a row for each, and a form that opens on demand. */
export function createDirectoryBlock<Item extends NamedChoice>(sheet: Sheet, options: DirectoryOptions<Item>) {
  const { kind, entries, nameOf = ({ name }: Item) => name, extras } = options;
  const { engine, text, redraw, afterDrawing } = sheet;
  const id = `words-${kind.toLowerCase()}`;
  let isOpen = false;
  let isSaving = false;
  let error: TextKey | null = null;

  const isTyped = () => {
    const { id: editing, name, note } = entries.composed();
    return editing !== null || name + note !== '';
  };

  /** Below the list: a form above it would push the pressed row away from under the pointer. */
  function open(entry: string | null) {
    entries.edit(entry);
    isOpen = true;
    error = null;
    redraw();
    afterDrawing(() => {
      document.querySelector(`#${id}-form`)?.scrollIntoView({ block: 'nearest' });
      document.querySelector<HTMLElement>(`#${id}-name`)?.focus();
    });
  }

  function close() {
    entries.edit(null);
    isOpen = false;
    error = null;
    redraw();
    keepFocus(sheet, `#${id}-add`);
  }

  async function save() {
    if (isSaving) return;
    isSaving = true;
    error = null;
    redraw();
    const answer = await entries.saveComposed();
    isSaving = false;
    if (answer.ok) {
      // What was typed meanwhile is still to be saved.
      if (!isTyped()) close();
    } else if (answer.why === 'unnamed') {
      error = `wd${kind}NameRequired`;
      focusOn(sheet, `#${id}-name`);
    } else if (answer.status !== 401) {
      error = answer.why === 'full' ? `wd${kind}Limit` : `wd${kind}SaveFailed`;
      engine.showNotice(text(error), true);
    }
    redraw();
  }

  async function remove(item: Item) {
    const question = {
      title: text(`wd${kind}DeleteTitle`),
      body: text(`wd${kind}DeleteBody`),
      confirm: text(`wd${kind}DeleteConfirm`),
    };
    if (!(await engine.murvoConfirm(question))) return;
    if (entries.composed().id === item.id) close();
    const removal = entries.remove(item.id);
    keepFocus(sheet, `#${id}-add`);
    const answer = await removal;
    if (!answer.ok && answer.status !== 401) engine.showNotice(text(`wd${kind}DeleteFailed`), true);
  }

  function keys(event: KeyboardEvent) {
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) save();
    else return;
    event.preventDefault();
  }

  const type = (part: 'name' | 'note') => (event: Event) => {
    entries.compose({ [part]: (event.target as HTMLInputElement).value });
    redraw();
  };

  function form() {
    const { id: editing, name, note } = entries.composed();
    const item = entries.items().find((other) => other.id === editing);
    return html`
      <div id="${id}-form" class="card words-card" @keydown=${keys}>
        <p class="cap">${text(item ? `wd${kind}EditingHeader` : `wd${kind}NewHeader`)}</p>
        <div class="compose">
          <input id="${id}-name" maxlength="40" dir="auto" autocomplete="off" spellcheck="false"
            placeholder=${text(`wd${kind}NameHint`)} aria-label=${text(`wd${kind}NameHint`)} .value=${live(name)} @input=${type('name')}
            @keydown=${(event: KeyboardEvent) => {
              // Never saves a form that is half filled.
              if (!event.ctrlKey && !event.metaKey)
                onEnter(event, () => document.querySelector<HTMLElement>(`#${id}-note`)?.focus());
            }} />
          <div class="grows" data-text=${note}>
            <textarea id="${id}-note" rows="3" maxlength="1000" dir="auto" placeholder=${text(`wd${kind}NoteHint`)}
              aria-label=${text(`wd${kind}NoteHint`)} .value=${live(note)} @input=${type('note')}></textarea>
          </div>
          <p class="acts"><span class="count num">${note.length}/1000</span></p>
        </div>
        ${when(error, () => html`<p class="words-error" role="alert">${error && text(error)}</p>`)}
        <div class="line-of">
          <button id="${id}-save" class="btn is-sm is-main" ?disabled=${isSaving} @click=${save}>${text(item ? `wd${kind}SaveChanges` : `wd${kind}Add`)}</button>
          <button id="${id}-cancel" class="btn is-sm" @click=${close}>${text('cancel')}</button>
          ${item ? html`<button id="${id}-delete" class="btn is-sm is-danger" @click=${() => remove(item)}>${text(`wd${kind}Delete`)}</button>` : nothing}
        </div>
      </div>`;
  }

  const row = (item: Item) => {
    const isEdited = isOpen && item.id === entries.composed().id;
    return html`
      <li class="who-row ${isEdited ? 'is-on' : ''}">
        <button @click=${() => (isEdited ? close() : open(item.id))}>
          <span class="grow"><span class="tt cut" dir="auto">${nameOf(item)}</span>
            ${when(item.note, () => html`<span class="ss words-note" dir="auto">${item.note}</span>`)}</span>
        </button>
        <button class="round is-sm" title=${text(`wd${kind}Delete`)} aria-label="${text(`wd${kind}Delete`)} ${item.name}" @click=${() => remove(item)}>${icon('x')}</button>
      </li>`;
  };

  return {
    isTyped: () => isOpen && isTyped(),
    view: () => html`
      <header class="ch"><h2>${text(`wd${kind}Title`)}</h2><p>${text(`wd${kind}Subtitle`)}</p></header>
      ${extras?.()}
      <div class="line-of">
        <p class="cap grow">${text(`wd${kind}ListHeader`)}</p>
        ${when(!isOpen, () => html`<button id="${id}-add" class="btn is-sm" @click=${() => open(null)}>${icon('plus')}${text(`wd${kind}NewHeader`)}</button>`)}
      </div>
      ${when(entries.isLoading(), () => html`<p class="dim late" aria-busy="true">${text('wdLoading')}</p>`)}
      ${when(entries.isKnown() && !entries.hasFailed() && entries.items().length === 0, () => html`<p class="dim">${text(`wd${kind}Empty`)}</p>`)}
      <ul id="${id}-list" class="who-list">${entries.items().map(row)}</ul>
      ${when(entries.hasFailed(), () => retryLine(text(`wd${kind}LoadError`), entries.load))}
      ${when(isOpen, form)}
      <p class="ss">${text(`wd${kind}Footer`)}</p>`,
  };
}
