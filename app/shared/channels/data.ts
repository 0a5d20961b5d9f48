import { answers, type Outcome, request } from './define';

export interface Cancelled {
  cancelled: true;
}

/** Not JSON, or not an export that the service takes. */
export interface FileRefused extends Cancelled {
  badFile: true;
}

/** What an import added. */
export interface Imported {
  dictionary_terms_added?: number;
  edits_imported?: number;
  history_imported?: number;
}

export const dataMethods = {
  voicePassportExport: request(
    'voice-passport-export',
    () => undefined,
    answers<Outcome<{ path: string }, Cancelled>>(),
  ),
  voicePassportImport: request(
    'voice-passport-import',
    () => undefined,
    answers<Outcome<{ imported: number }, FileRefused>>(),
  ),
  exportAccount: request('account-export', () => undefined, answers<Outcome<{ path: string }, Cancelled>>()),
  importAccount: request('account-import', () => undefined, answers<Outcome<{ body: Imported }, FileRefused>>()),
  deleteAccount: request('account-delete', () => undefined, answers<Outcome>()),
};
