import { type Answer, answers, type Options, request } from './define';

export const wordsMethods = {
  getProfessions: request('professions-get', () => undefined, answers<Answer>()),
  saveProfessions: request('professions-put', (ids: string[]) => ({ ids }), answers<Answer>()),
  professionTerms: request('profession-terms', (opts?: Options) => opts ?? {}, answers<Answer>()),
  setProfessionTermExcluded: request(
    'profession-term-excluded',
    (term: string, excluded: boolean) => ({ term, excluded }),
    answers<Answer>(),
  ),
  getWritingProfile: request('writing-profile-get', () => undefined, answers<Answer>()),
  saveWritingProfile: request('writing-profile-put', (patch?: Options) => patch ?? {}, answers<Answer>()),
  createPerson: request('people-create', (name: string, note: string) => ({ name, note }), answers<Answer>()),
  updatePerson: request(
    'people-update',
    (id: string, name: string, note: string) => ({ id, name, note }),
    answers<Answer>(),
  ),
  deletePerson: request('people-delete', (id: string) => ({ id }), answers<Answer>()),
  createRole: request(
    'role-create',
    (name: string, note: string, preset: string) => ({ name, note, preset }),
    answers<Answer>(),
  ),
  updateRole: request(
    'role-update',
    (id: string, name: string, note: string) => ({ id, name, note }),
    answers<Answer>(),
  ),
  deleteRole: request('role-delete', (id: string) => ({ id }), answers<Answer>()),
  rewriteText: request('rewrite-text', (text: string) => ({ text }), answers<Answer>()),
  restyle: request('restyle', (opts?: Options) => opts ?? {}, answers<Answer>()),
};
