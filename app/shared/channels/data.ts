import { type Answer, answers, request } from './define';

export const dataMethods = {
  voicePassportExport: request('voice-passport-export', () => undefined, answers<Answer>()),
  voicePassportImport: request('voice-passport-import', () => undefined, answers<Answer>()),
  exportAccount: request('account-export', () => undefined, answers<Answer>()),
  importAccount: request('account-import', () => undefined, answers<Answer>()),
  deleteAccount: request('account-delete', () => undefined, answers<Answer>()),
};
