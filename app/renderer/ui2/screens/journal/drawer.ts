import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import type { HistoryEntry } from '../../../../shared/journal';
import { editable } from '../../../kit/editable';
import type { IconName } from '../../core/icons';
import type { U2 } from '../../u2';
import type { Action, createActions } from './actions';
import type { createRewrite } from './rewrite';

const TILES: readonly { action: Action; icon: IconName; title: string }[] = [
  { action: 'copy', icon: 'copy', title: 'Копировать' },
  { action: 'insert', icon: 'enter', title: 'Вставить' },
  { action: 'note', icon: 'notes', title: 'В заметки' },
  { action: 'voice', icon: 'speaker', title: 'Голосовое' },
];

export interface DrawerPorts {
  act: ReturnType<typeof createActions>;
  rewrite: ReturnType<typeof createRewrite>;
  close(): void;
  redraw(): void;
}

/** One entry in full: its text, to be corrected by hand, and everything that can be made of it. */
export function createDrawer(u2: U2, { act, rewrite, close, redraw }: DrawerPorts) {
  const { ic, tr } = u2;
  const { journal } = u2.engine.records;
  const saving = new Set<string>();

  function typed(id: string, { currentTarget }: Event) {
    if (!(currentTarget instanceof Element)) return;
    journal.editText(id, currentTarget.textContent?.trim() ?? '');
    rewrite.forget(id);
    redraw();
  }

  async function save(id: string, text: string) {
    saving.add(id);
    redraw();
    const answer = await journal.saveHistoryEdit(id, text);
    saving.delete(id);
    if (answer.ok) {
      rewrite.forget(id);
      u2.toast(tr('Сохранено — Murvo запомнил правку'));
    } else u2.complain(answer, tr('Не получилось — попробуйте ещё раз'));
    redraw();
  }

  function dropEdit(id: string, { currentTarget }: Event) {
    const text = (currentTarget as Element).closest('.drawer')?.querySelector<HTMLElement>('.final');
    journal.dropEdit(id);
    rewrite.forget(id);
    redraw();
    text?.focus();
  }

  function noteLine(id: string) {
    const unsaved = journal.unsavedText(id);
    const told = rewrite.told(id);
    const isChanged = unsaved !== undefined && !rewrite.isWriting(id);
    return html`
      <p class="redo-note ${told || isChanged ? 'is-told' : ''}" role="status">
        ${told ?? (isChanged ? html`${ic('sparkle', 'sm')}<span class="grow">${tr('Текст изменён — сохраните, если он лучше')}</span>` : nothing)}
        ${
          isChanged
            ? html`
              <button class="btn is-sm is-quiet" @click=${(event: Event) => dropEdit(id, event)}>${tr('Отмена')}</button>
              <button class="btn is-sm ${saving.has(id) ? 'is-busy' : ''}" @click=${() => save(id, unsaved)}>${tr('Сохранить')}</button>`
            : nothing
        }
      </p>`;
  }

  /** A press beside the options folds them away. */
  const press = ({ target }: Event) =>
    void (target instanceof Element && !target.closest('.cells, .opts') && rewrite.fold());

  return (entry: HistoryEntry) => {
    const { id, raw_text: said } = entry;
    const { from, to } = u2.langsOf(entry);
    const isWriting = rewrite.isWriting(id);
    return keyed(
      id,
      html`
        <aside class="drawer" aria-label=${tr('Диктовка')} @click=${press}>
          <header class="meta">
            ${u2.appTag(u2.appOf(id))}
            <span class="count">${u2.dayOf(entry.created_at)}, ${u2.hm(entry.created_at)}</span>
            ${u2.lp(from, to)} ${u2.speedTag(id)}
            <span class="grow"></span>
            <button class="round" data-tip=${tr('Закрыть (Esc)')} aria-label=${tr('Закрыть')} @click=${close}>${ic('x')}</button>
          </header>
          <div class="final" dir="auto" contenteditable="plaintext-only" spellcheck="false" role="textbox" aria-multiline="true"
            aria-label=${tr('Текст')} aria-busy=${isWriting} @input=${(event: Event) => typed(id, event)}
            ${editable(journal.textOf(entry))}></div>
          <div class="at-hand">
            <div class="tiles">
              ${TILES.map(
                ({ action, icon, title }) => html`
                  <button class="tile ${action === 'copy' ? 'is-main' : ''}" data-act=${action}
                    @click=${({ currentTarget, detail }: MouseEvent) => detail < 2 && act(action, entry, currentTarget as Element)}>${ic(icon)}${tr(title)}</button>`,
              )}
            </div>
            ${noteLine(id)}
          </div>
          ${rewrite.view(entry)}
          ${
            said?.trim()
              ? html`<div class="quote"><p class="cap">${ic('mic', 'sm')}${tr('Вы сказали')}</p><p dir="auto">${tr('«%1»', said)}</p></div>`
              : nothing
          }
          <button class="btn is-danger" data-act="delete" @click=${({ currentTarget }: Event) => act('delete', entry, currentTarget as Element)}>
            ${ic('trash')}${tr('Удалить')}
          </button>
        </aside>`,
    );
  };
}
