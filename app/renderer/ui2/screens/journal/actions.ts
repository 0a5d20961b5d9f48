import type { HistoryEntry } from '../../../../shared/journal';
import { voiceOfEntry } from '../../../panels/voice-card';
import type { U2 } from '../../u2';

export type Action = 'star' | 'copy' | 'note' | 'insert' | 'voice' | 'delete';

/** What can be done with an entry, from its card and from its drawer, with the text as it stands now. */
export function createActions(u2: U2, close: () => void) {
  const { engine, toast, complain, tr } = u2;
  const { journal, notes } = engine.records;
  const textOf = (entry: HistoryEntry) => journal.textOf(entry).trim();

  const actions: Record<Action, (entry: HistoryEntry, control: Element) => unknown> = {
    star: ({ id }) => journal.togglePin(id),

    async copy(entry) {
      const copied = await u2.copyText(textOf(entry));
      if (copied) toast(tr('Скопировано'));
      else toast(tr('Не удалось скопировать'), null, 'err');
    },

    async note(entry) {
      const answer = await notes.createNote(textOf(entry), entry.id);
      if (answer.ok) toast(tr('Сохранено — ищите в Заметках'));
      else complain(answer, tr('Не получилось сохранить заметку'));
    },

    insert: (entry, control) => u2.pastePick(control, textOf(entry)),

    voice: (entry) => u2.openVoice(voiceOfEntry(engine, entry)),

    async delete({ id }) {
      if (!(await u2.confirm(tr('Удалить эту диктовку?'), tr('Удалить')))) return;
      close();
      const answer = await journal.deleteHistoryItem(id);
      if (!answer.ok) complain({ status: answer.status }, engine.language.text('historyDeleteFailed'));
    },
  };
  return (action: Action, entry: HistoryEntry, control: Element) => void actions[action](entry, control);
}
