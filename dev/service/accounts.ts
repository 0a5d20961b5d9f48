import { createHash, randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { invalid, Refusal } from './input';
import type { Mailbox } from './mailbox';
import { type Account, newAccount, type State, type Token } from './state';
import { belongingsOf, bring } from './transfer';

const derive = promisify<string, Buffer, number, Buffer>(scrypt);

const RENEW_AGAIN_AFTER_MS = 60_000;
/** Requests under way with the old token still get through. */
const OLD_TOKEN_LIVES_MS = 3_600_000;
const CODE_LIVES_MS = 15 * 60_000;
const CODE_TRIES = 5;

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

async function hashPassword(password: string) {
  const salt = randomBytes(16);
  return { salt: salt.toString('base64'), hash: (await derive(password, salt, 32)).toString('base64') };
}

async function passwordFits(password: string, stored: { salt: string; hash: string }) {
  const hash = await derive(password, Buffer.from(stored.salt, 'base64'), 32);
  return timingSafeEqual(hash, Buffer.from(stored.hash, 'base64'));
}

function checkedEmail(email: string) {
  const cleaned = email.trim().toLowerCase();
  if (!/^[^\s@]+@[^\s@]+$/.test(cleaned) || cleaned.length > 254) throw invalid('email', 'is no e-mail address');
  return cleaned;
}

function checkPassword(field: string, password: string) {
  if (password.length < 8) throw invalid(field, 'must have at least 8 characters');
  if (password.length > 1000) throw invalid(field, 'must have at most 1000 characters');
}

export interface GoogleReturn {
  code: string;
  verifier: string;
  merge: string | undefined;
  device: string | undefined;
}

export type Accounts = ReturnType<typeof createAccounts>;

export function createAccounts(state: State, changed: () => void, mailbox: Mailbox, renewAfterMs: number) {
  const codes = new Map<string, { hash: string; expiresAt: number; tries: number }>();
  const googleCodes = new Map<string, { email: string; challenge?: string }>();
  let renewNext = false;

  const byEmail = (email: string) => state.accounts.find((account) => account.email === email);
  const silentOf = (device: string | undefined) =>
    device ? state.accounts.find((account) => account.email === null && account.device === device) : undefined;

  function issue(account: Account): string {
    const token = randomBytes(32).toString('base64url');
    state.tokens[digest(token)] = { account: account.id, issuedAt: Date.now(), expiresAt: null, renewedAt: null };
    changed();
    return token;
  }

  function valid(token: string): { account: Account; entry: Token } | undefined {
    const entry = state.tokens[digest(token)];
    if (!entry || (entry.expiresAt !== null && entry.expiresAt <= Date.now())) return undefined;
    const account = state.accounts.find(({ id }) => id === entry.account);
    return account && { account, entry };
  }

  async function signup(emailGiven: string, password: string, device?: string) {
    const email = checkedEmail(emailGiven);
    checkPassword('password', password);
    if (byEmail(email)) throw new Refusal(409, 'This e-mail already has an account. Sign in instead.');
    const hashed = await hashPassword(password);
    // Hashing takes a moment: somebody else may have taken the address meanwhile.
    if (byEmail(email)) throw new Refusal(409, 'This e-mail already has an account. Sign in instead.');
    let account = silentOf(device);
    if (!account) {
      account = newAccount();
      state.accounts.push(account);
    }
    account.email = email;
    account.password = hashed;
    return { account, token: issue(account) };
  }

  async function login(email: string, password: string) {
    const account = byEmail(email.trim().toLowerCase());
    if (!account?.password || !(await passwordFits(password, account.password))) {
      throw new Refusal(401, 'Wrong e-mail or password.');
    }
    return { account, token: issue(account) };
  }

  function requestReset(email: string) {
    const account = byEmail(email.trim().toLowerCase());
    if (!account?.email) return;
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    codes.set(account.email, { hash: digest(code), expiresAt: Date.now() + CODE_LIVES_MS, tries: 0 });
    mailbox.send(account.email, 'Your Murvo reset code', code);
  }

  async function resetWithCode(emailGiven: string, code: string, password: string) {
    const email = emailGiven.trim().toLowerCase();
    checkPassword('new_password', password);
    const held = codes.get(email);
    const account = byEmail(email);
    if (held) held.tries += 1;
    if (
      !held ||
      !account ||
      held.expiresAt <= Date.now() ||
      held.tries > CODE_TRIES ||
      held.hash !== digest(code.trim())
    ) {
      throw new Refusal(400, 'This code is wrong or has expired.');
    }
    codes.delete(email);
    account.password = await hashPassword(password);
    account.email_verified = true;
    expire(account);
  }

  /** Takes the place of Google's exchange: a code stands for the address that a test gave it. */
  function google({ code, verifier, merge, device }: GoogleReturn) {
    const known = googleCodes.get(code);
    googleCodes.delete(code);
    if (!known) throw new Refusal(422, 'This small service cannot ask Google. Sign in with an e-mail address instead.');
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    if (known.challenge && known.challenge !== challenge)
      throw new Refusal(401, 'The code was made for another sign-in.');
    const email = checkedEmail(known.email);
    const silent = silentOf(device);
    let account = byEmail(email);
    if (account && silent && silent.history.length > 0 && !merge) {
      throw new Refusal(409, {
        error: 'merge_required',
        message: 'This computer has dictations made without signing in.',
        email,
        guest_dictations: silent.history.length,
        existing_dictations: account.history.length,
      });
    }
    if (account && silent && merge === 'merge') {
      bring(account, belongingsOf(silent));
      remove(silent);
    }
    if (!account) {
      account = silent ?? newAccount();
      if (!silent) state.accounts.push(account);
      account.email = email;
    }
    account.email_verified = true;
    return { account, token: issue(account) };
  }

  function expire(account: Account) {
    for (const [key, token] of Object.entries(state.tokens)) {
      if (token.account === account.id) delete state.tokens[key];
    }
    changed();
  }

  function remove(account: Account) {
    expire(account);
    state.accounts.splice(state.accounts.indexOf(account), 1);
    changed();
  }

  /** A successor for an ageing token, now and then; the old one lives on for a while. */
  function renewed(token: string): string | undefined {
    const found = valid(token);
    if (!found) return undefined;
    const { account, entry } = found;
    const now = Date.now();
    const due = now - entry.issuedAt > renewAfterMs && now - (entry.renewedAt ?? 0) > RENEW_AGAIN_AFTER_MS;
    if (!due && !renewNext) return undefined;
    renewNext = false;
    entry.renewedAt = now;
    entry.expiresAt ??= now + OLD_TOKEN_LIVES_MS;
    return issue(account);
  }

  return {
    all: state.accounts,
    byEmail,
    byToken: (token: string) => valid(token)?.account,
    issue,
    /** An account without an address, as earlier programs had one made for their device. */
    addSilent(device: string) {
      const account = newAccount({ device });
      state.accounts.push(account);
      return { account, token: issue(account) };
    },
    signup,
    login,
    requestReset,
    resetWithCode,
    google,
    googleCodes,
    expire,
    remove,
    renewed,
    renewNextAnswer() {
      renewNext = true;
    },
  };
}
