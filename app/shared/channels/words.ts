import type {
  Person,
  ProfessionCatalogue,
  RestyleRequest,
  Role,
  TermsRequest,
  WordPack,
  WordsReply,
  WritingProfile,
} from '../words';
import { answers, type Outcome, request } from './define';

const people = answers<WordsReply<{ personas: Person[] }>>();
const roles = answers<WordsReply<{ roles: Role[] }>>();

export const wordsMethods = {
  getProfessions: request('professions-get', () => undefined, answers<WordsReply<ProfessionCatalogue>>()),
  saveProfessions: request('professions-put', (ids: string[]) => ({ ids }), answers<WordsReply<ProfessionCatalogue>>()),
  professionTerms: request(
    'profession-terms',
    (opts?: TermsRequest): Partial<TermsRequest> => opts ?? {},
    answers<WordsReply<WordPack>>(),
  ),
  setProfessionTermExcluded: request(
    'profession-term-excluded',
    (term: string, excluded?: boolean) => ({ term, excluded }),
    answers<WordsReply<WordPack>>(),
  ),
  getWritingProfile: request('writing-profile-get', () => undefined, answers<WordsReply<WritingProfile>>()),
  /** Only what has changed: the other half may have been edited elsewhere. */
  saveWritingProfile: request(
    'writing-profile-put',
    (patch?: Partial<WritingProfile>): Partial<WritingProfile> => patch ?? {},
    answers<WordsReply<WritingProfile>>(),
  ),
  createPerson: request('people-create', (name: string, note?: string) => ({ name, note }), people),
  updatePerson: request('people-update', (id: string, name: string, note?: string) => ({ id, name, note }), people),
  deletePerson: request('people-delete', (id: string) => ({ id }), people),
  createRole: request('role-create', (name: string, note?: string, preset?: string) => ({ name, note, preset }), roles),
  updateRole: request('role-update', (id: string, name: string, note?: string) => ({ id, name, note }), roles),
  deleteRole: request('role-delete', (id: string) => ({ id }), roles),
  rewriteText: request('rewrite-text', (text: string) => ({ text }), answers<Outcome<{ text: string }>>()),
  /** `roleApplied` false: the account has no such role any more. */
  restyle: request(
    'restyle',
    (opts?: RestyleRequest): Partial<RestyleRequest> => opts ?? {},
    answers<Outcome<{ text: string; corrected: string; roleApplied: boolean | null }>>(),
  ),
};
