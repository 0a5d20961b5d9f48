import { findPhrase } from '../../shared/texts';
import { pageLanguage, U2_STR } from './tables';

const UNREACHED = 'Нет связи с Murvo';
const SIGNED_OUT = 'Войдите в аккаунт';

/** What the main process says in the words of its log. Empty: the caller's own sentence tells a person more. */
const LOG_WORDS = new Map([
  ['network error', UNREACHED],
  ['request timed out', UNREACHED],
  ['Cannot reach Murvo.', UNREACHED],
  ['not signed in', SIGNED_OUT],
  ['Please log in.', SIGNED_OUT],
  ['Session expired. Please log in again.', SIGNED_OUT],
  ['This device could not be identified.', ''],
  ['unknown error', ''],
  ['empty', ''],
  ['no such note', ''],
  ['no such entry', ''],
  ['Could not share', ''],
  // Nobody came back from the browser.
  ['timeout', ''],
  ['no code', ''],
]);
/** A bare status, or the page of a proxy. */
const NO_WORDS = /^(?:HTTP )?\d{3}$|^\s*</;

/**
 * Why something failed, as a person reads it: every reply's `message` that is shown goes through here. The service's own
 * words stay as they are; `otherwise` is said when there are none.
 */
export function reasonOf(reply: { ok?: boolean; message?: string } | null | undefined, otherwise: string): string {
  const told = reply?.message?.replace(/^Could not load account: /, '');
  if (!told || NO_WORDS.test(told)) return otherwise;
  const phrase = LOG_WORDS.get(told);
  if (phrase === undefined) return told;
  return phrase ? findPhrase(U2_STR, pageLanguage(), phrase) : otherwise;
}
