import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { NamedChoice } from '../../../../shared/records';
import type { TextKey } from '../../../../texts';
import { onEnter } from '../../../kit/fields';
import type { Directory } from '../../../records/directory';
import type { U2 } from '../../u2';

export interface DirectoryWords {
  id: 'person' | 'role';
  title: string;
  name: string;
  note: string;
  unnamed: string;
  saved: string;
  question: string;
  removed: string;
  full: TextKey;
}

export interface DirectoryOptions<Item> {
  entries: Directory<Item & NamedChoice>;
  words: DirectoryWords;
  draw(): void;
  /** What stands in the entry's circle, and below its name. */
  face(item: Item): { mark: unknown; line: string };
}

export const initial = (name: string) => [...name][0] ?? '?';

/** The people somebody writes to, or their roles: a box to describe one in, and a row for each. */
export function createDirectoryView<Item extends NamedChoice>(
  u2: U2,
  { entries, words, draw, face }: DirectoryOptions<Item>,
) {
  const { engine, ic, toast, complain, tr } = u2;
  const field = () => document.querySelector<HTMLElement>(`#${words.id}-name`);
  let isSaving = false;

  async function save() {
    const name = entries.composed().name.trim();
    isSaving = true;
    draw();
    const answer = await entries.saveComposed();
    isSaving = false;
    draw();
    if (answer.ok) return toast(tr(words.saved, name));
    if (answer.why === 'full') return toast(engine.language.text(words.full), null, 'err');
    if (answer.why !== 'unnamed') return complain(answer, tr('Не получилось сохранить'));
    toast(tr(words.unnamed), null, 'err');
    field()?.focus();
  }

  function edit(id: string | null) {
    entries.edit(id);
    draw();
    field()?.focus();
  }

  async function remove({ id, name }: Item, { currentTarget }: Event) {
    if (!(await u2.confirm(tr(words.question, name), tr('Убрать')))) return;
    const removal = entries.remove(id);
    draw();
    if (currentTarget instanceof Element && !currentTarget.isConnected) field()?.focus();
    const answer = await removal;
    if (answer.ok) toast(tr(words.removed, name));
    else complain(answer, tr('Не получилось — попробуйте ещё раз'));
  }

  const type = (part: 'name' | 'note') => (event: Event) => {
    entries.compose({ [part]: (event.target as HTMLInputElement).value });
    draw();
  };

  function composer() {
    const { id, name, note } = entries.composed();
    const isEditing = id !== null;
    return html`
      <p class="cap">${tr(isEditing ? 'Редактирую' : words.title)}</p>
      <div class="compose">
        <input id="${words.id}-name" maxlength="40" dir="auto" placeholder=${tr(words.name)} aria-label=${tr(words.name)}
          .value=${live(name)} @input=${type('name')} @keydown=${(event: KeyboardEvent) => onEnter(event, save)} />
        <div class="grows" data-text=${note}>
          <textarea id="${words.id}-note" rows="1" maxlength="1000" dir="auto" placeholder=${tr(words.note)} aria-label=${tr(words.note)}
            .value=${live(note)} @input=${type('note')}></textarea>
        </div>
        <div class="acts">
          ${isEditing ? html`<button class="btn is-sm is-quiet" @click=${() => edit(null)}>${tr('Отмена')}</button>` : nothing}
          <button id="${words.id}-save" class="btn is-sm say ${isSaving ? 'is-busy' : ''}" @click=${save}>
            ${tr(isEditing ? 'Сохранить изменения' : 'Сохранить')}
          </button>
        </div>
      </div>`;
  }

  const row = (item: Item) => {
    const { mark, line } = face(item);
    return html`
      <li class="who-row ${item.id === entries.composed().id ? 'is-on' : ''}">
        <button @click=${() => edit(item.id)}>
          <span class="ava is-round" aria-hidden="true">${mark}</span>
          <span class="grow"><span class="tt cut" dir="auto">${item.name}</span><span class="ss cut" dir="auto">${line}</span></span>
        </button>
        <button class="round is-sm" aria-label="${tr('Убрать')} ${item.name}" @click=${(event: Event) => remove(item, event)}>${ic('x', 'sm')}</button>
      </li>`;
  };

  return {
    composer,
    rows: () => entries.items().map((item) => row(item)),
    /** Something is written here that is not saved. */
    isTyped() {
      const { id, name, note } = entries.composed();
      return id !== null || name + note !== '';
    },
  };
}
