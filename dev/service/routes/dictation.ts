/*
 * Takes a whole recording and turns it into a written, and often journalled, dictation. The form
 * is read into wishes, the sound is heard, and writeDown either hands the words to an agent or
 * writes and keeps them. The checks and writeDown are shared with the other routes that hear
 * speech, so a change here reaches them too.
 */
import { createHash } from 'node:crypto';
import type { Context } from 'hono';
import type { Agents } from '../agents';
import type { Env, Service } from '../context';
import type { Heard } from '../hearing';
import { formBody, formFile, formText, Refusal } from '../input';
import { keep, mannerOf } from '../journal';
import type { Account } from '../state';
import { punctuate, write } from '../writing';

/** Everything but the sound that a dictation's form tells. */
export interface Wishes {
  private: boolean;
  tone: string;
  audience: string;
  source: string;
  /** None when the text stays in the language that was spoken. */
  output: string | null;
  /** The turn that this becomes when it is addressed to an agent; none without the opt-in. */
  turn: { id: string; localTime: string } | null;
}

/**
 * Empty form values fall back to the defaults just as missing ones do. An unsupported spoken
 * language throws here, before any sound is heard.
 */
export function readWishes(form: FormData): Wishes {
  const output = formText(form, 'output_language');
  const source = formText(form, 'source_language') || 'auto';
  checkLanguage(source);
  return {
    private: formText(form, 'private') === 'true',
    tone: formText(form, 'tone') || 'none',
    audience: formText(form, 'audience') || 'none',
    source,
    output: output && output !== 'hy' ? output : null,
    turn:
      formText(form, 'agent_call') === '1'
        ? { id: formText(form, 'client_turn_id') ?? '', localTime: formText(form, 'local_time') ?? '' }
        : null,
  };
}

/**
 * A missing device is reported before a missing sign-in, so a request that lacks both gets the
 * 400.
 */
export function mayWork(c: Context<Env>) {
  if (!c.req.header('x-murvo-device')) {
    throw new Refusal(400, { error: 'device_required', message: 'This request names no device.' });
  }
  if (c.get('account').email === null) {
    throw new Refusal(403, { error: 'account_required', message: 'Sign in first.' });
  }
}

/**
 * Accepts "en" and "en-GB" in any case, but not "eng" or "en_GB", because a letter or underscore
 * after the n is no word boundary.
 */
export const isEnglish = (language: string) => /^en\b/i.test(language);

/** The recogniser would make English words of any language. */
export function checkLanguage(source: string) {
  if (source !== 'auto' && !isEnglish(source)) {
    throw new Refusal(422, 'This small service hears English only. Choose English as the spoken language.');
  }
}

/**
 * The order matters: words addressed to an agent return early, so they are neither written up nor
 * kept in the journal. Otherwise the text is kept unless it is empty or private, and the id is
 * empty when nothing was kept. The agent check sees the raw words, before punctuation.
 */
export function writeDown(account: Account, { lines }: Heard, wishes: Wishes, { agents, changed }: Writers) {
  const raw = lines.join(' ');
  const corrected = punctuate(lines);
  const addressed = wishes.turn && agents.addressed(account, raw, wishes.turn);
  if (addressed) return { id: '', raw_text: raw, final_text: '', language: 'en', degraded: false, addressed };
  const text = write(corrected, mannerOf(account, { ...wishes, english: true }));
  const translated = wishes.output === null || isEnglish(wishes.output);
  const kept = text && !wishes.private;
  const id = kept ? keep(account, { raw, text, language: 'en', tone: wishes.tone }) : '';
  if (kept) changed();
  // Degraded tells that another language was wanted: an output of "de" gives true, while none or
  // "en-US" gives false. The language stays "en" either way.
  return { id, raw_text: raw, corrected_text: corrected, final_text: text, language: 'en', degraded: !translated };
}

type Writers = Pick<Service, 'changed'> & { agents: Agents };

export function dictationRoutes({ app, ear, changed, answerOnce }: Service, agents: Agents) {
  app.post('/v1/dictate', async (c) => {
    mayWork(c);
    const form = formBody(c);
    const { bytes } = await formFile(form, 'audio');
    const wishes = readWishes(form);
    if (bytes.length === 0) throw new Refusal(422, 'The recording is empty.');
    const account = c.get('account');
    // The key is made of the account and the sound, so two people sending identical bytes do not
    // share an answer. The wishes are not part of it.
    const key = account.id + createHash('sha256').update(bytes).digest('hex');
    const answer = await answerOnce(c, key, async () => {
      const hearing = ear.open();
      hearing.write(bytes);
      return writeDown(account, await hearing.end(), wishes, { agents, changed });
    });
    return c.json(answer);
  });
}
