/** Addresses that somebody signed in with on this computer, the last one first. */
const KNOWN_EMAILS_KEY = 'murvo.knownEmails';
const MOST_KNOWN = 5;

/** The most common first: that one is offered as soon as the at sign is typed. */
const EMAIL_DOMAINS = [
  'gmail.com',
  'outlook.com',
  'yahoo.com',
  'icloud.com',
  'hotmail.com',
  'mail.ru',
  'yandex.ru',
  'proton.me',
  'gmx.de',
  'web.de',
  'aol.com',
  'live.com',
  'qq.com',
  '163.com',
  'orange.fr',
];

export function knownEmails(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KNOWN_EMAILS_KEY) ?? '[]');
    return Array.isArray(kept) ? kept.filter((entry) => typeof entry === 'string') : [];
  } catch {
    return [];
  }
}

export function rememberEmail(typed: string): void {
  const email = typed.trim().toLowerCase();
  if (email.indexOf('@') < 1) return;
  const kept = [email, ...knownEmails().filter((other) => other !== email)].slice(0, MOST_KNOWN);
  try {
    localStorage.setItem(KNOWN_EMAILS_KEY, JSON.stringify(kept));
  } catch {
    // It is only a convenience.
  }
}

/** The rest of the address that is being typed, or nothing. */
export function emailCompletion(typed: string, known = knownEmails()): string {
  if (!typed) return '';
  const value = typed.toLowerCase();
  const restOf = (candidates: readonly string[], start: string) =>
    candidates.find((candidate) => candidate.startsWith(start) && candidate !== start)?.slice(start.length) ?? '';
  const [name, domain, ...more] = value.split('@');
  const isAtDomain = Boolean(name) && domain !== undefined && more.length === 0;
  return restOf(known, value) || (isAtDomain ? restOf(EMAIL_DOMAINS, domain) : '');
}
