import type { Context } from 'hono';
import type { Env, Service } from '../context';
import type { Heard } from '../hearing';
import { formBody, formFile, formText, Refusal } from '../input';
import { type Account, newId } from '../state';
import { tidy } from '../writing';

/** Everything but the sound that a dictation's form tells. */
export interface Wishes {
  private: boolean;
  tone: string;
  source: string;
  /** None when the text stays in the language that was spoken. */
  output: string | null;
}

export function readWishes(form: FormData): Wishes {
  const output = formText(form, 'output_language');
  return {
    private: formText(form, 'private') === 'true',
    tone: formText(form, 'tone') || 'none',
    source: formText(form, 'source_language') || 'auto',
    output: output && output !== 'hy' ? output : null,
  };
}

export function mayDictate(c: Context<Env>) {
  if (!c.req.header('x-murvo-device')) {
    throw new Refusal(400, { error: 'device_required', message: 'This request names no device.' });
  }
  if (c.get('account').email === null) {
    throw new Refusal(403, { error: 'account_required', message: 'Sign in to dictate.' });
  }
}

/** The recogniser would make English words of any language. */
export function checkLanguage(source: string) {
  if (source !== 'auto' && !/^en\b/i.test(source)) {
    throw new Refusal(422, 'This small service hears English only. Choose English as the spoken language.');
  }
}

export function writeDown(account: Account, heard: Heard, wishes: Wishes, changed: () => void) {
  const raw = heard.lines.join(' ');
  const text = wishes.tone === 'verbatim' ? raw : tidy(heard.lines);
  const translated = wishes.output === null || /^en\b/i.test(wishes.output);
  const result = { raw_text: raw, corrected_text: text, final_text: text, language: 'en', degraded: !translated };
  if (!raw || wishes.private) return { id: '', ...result };
  const id = newId();
  account.history.unshift({
    id,
    created_at: new Date().toISOString(),
    raw_text: raw,
    final_text: text,
    source_lang: 'en',
    target_lang: null,
    seconds: heard.seconds,
  });
  changed();
  return { id, ...result };
}

export function dictationRoutes({ app, ear, changed }: Service) {
  app.post('/v1/dictate', async (c) => {
    mayDictate(c);
    const form = await formBody(c);
    const wishes = readWishes(form);
    const { bytes } = await formFile(form, 'audio');
    checkLanguage(wishes.source);
    if (bytes.length === 0) throw new Refusal(422, 'The recording is empty.');
    const hearing = ear.open();
    hearing.write(bytes);
    return c.json(writeDown(c.get('account'), await hearing.end(), wishes, changed));
  });
}
