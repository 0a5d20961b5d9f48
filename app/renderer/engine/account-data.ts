import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import { ask } from '../kit/ask';
import type { Question } from './notices';

export interface AccountDataPorts {
  api: Pick<MurvoBridge, 'exportAccount' | 'importAccount' | 'deleteAccount'>;
  text(key: TextKey): string;
  showNotice(text: string, isError?: boolean): void;
  murvoConfirm(question: Question): Promise<boolean>;
  /** Words, people and dictations may all be new. */
  imported(): void;
  email(): string;
  /** The account with this address is no more. */
  deleted(email: string): void;
}

/** What the service keeps about the person: taken out, brought in, deleted. A closed file dialog is never reported. */
export function createAccountData({ api, text, showNotice, murvoConfirm, ...ports }: AccountDataPorts) {
  return {
    async exportAccount() {
      const answer = await ask(() => api.exportAccount());
      if (answer?.ok) showNotice(text('setExport'));
      else if (!answer?.cancelled) showNotice(text('setExportFailed'), true);
    },

    async importAccount() {
      const answer = await ask(() => api.importAccount());
      if (!answer?.ok) {
        if (answer?.badFile) showNotice(text('setImportBadFile'), true);
        else if (!answer?.cancelled) showNotice(text('setImportFailed'), true);
        return;
      }
      const {
        dictionary_terms_added: words = 0,
        edits_imported: edits = 0,
        history_imported: entries = 0,
      } = answer.body;
      const counts = [words, edits, entries];
      showNotice(text('setImportDone').replace(/%(\d)\$d/g, (_all, place) => String(counts[Number(place) - 1] ?? 0)));
      ports.imported();
    },

    async deleteAccount() {
      const isMeant = await murvoConfirm({
        title: text('setDeleteAccount'),
        body: text('setDeleteBody'),
        confirm: text('setDeleteConfirm'),
      });
      if (!isMeant) return;
      // By the time of the answer nobody is signed in.
      const email = ports.email();
      const answer = await ask(() => api.deleteAccount());
      if (answer?.ok) ports.deleted(email);
      else showNotice(text('setDeleteFailed'), true);
    },
  };
}
