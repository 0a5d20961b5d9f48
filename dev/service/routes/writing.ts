/*
 * Rewrites a person's text by rules, in a single tone or as several variants to choose from. Each
 * route first settles whether the text counts as English, then passes it to write with a manner
 * built from the account. Requests that would need a translation are refused before any writing is
 * done. Only the rewrite route can add to the history.
 */
import type { Service } from '../context';
import { type Fields, invalid, jsonBody, optionalText, Refusal, textField } from '../input';
import { keep, mannerOf } from '../journal';
import type { Account } from '../state';
import { looksEnglish, write } from '../writing';
import { isEnglish, mayWork } from './dictation';

const TEXT_LIMIT = 50_000;

/**
 * The check for emptiness follows the trim, so a text of spaces alone is refused.
 */
function readText(fields: Fields) {
  const text = textField(fields, 'text', TEXT_LIMIT).trim();
  if (!text) throw invalid('text', 'must not be empty');
  return text;
}

/** The rules know no other language: an untranslated text must not pass for a translation. */
function refuseTranslation(source: string, output: string | undefined) {
  if (!output || output === 'hy' || output === 'same' || output === source) return;
  // An English result is allowed for a source of 'auto' without looking at the text itself; the
  // text is examined later, by isEnglishText.
  if (isEnglish(output) && (source === 'auto' || isEnglish(source))) return;
  throw new Refusal(422, 'This small service cannot translate.');
}

/**
 * A language named by the client is believed, and the text is examined only for 'auto'.
 */
const isEnglishText = (source: string, text: string) => (source === 'auto' ? looksEnglish(text) : isEnglish(source));

/**
 * Tones that lead to the same text collapse into one, in the order given, so the result may be
 * shorter than the list of tones.
 */
const versions = (account: Account, text: string, tones: string[], english: boolean) => [
  ...new Set(tones.map((tone) => write(text, mannerOf(account, { tone, english })))),
];

export function writingRoutes({ app, changed }: Service) {
  app.post('/v1/rewrite', (c) => {
    mayWork(c);
    const account = c.get('account');
    const fields = jsonBody(c);
    const text = readText(fields);
    const source = optionalText(fields, 'source_language') || 'auto';
    refuseTranslation(source, optionalText(fields, 'output_language'));
    const tone = optionalText(fields, 'tone') || 'none';
    const role = optionalText(fields, 'role');
    const english = isEnglishText(source, text);
    const audience = optionalText(fields, 'audience');
    const final = write(text, mannerOf(account, { tone, audience, english }));
    // An 'auto' source becomes 'en' only when the text looks English; otherwise 'auto' itself is
    // stored and reported.
    const language = source === 'auto' && english ? 'en' : source;
    // Only a dictation heard on the person's computer says that it wants to be kept.
    const id = fields.keep === true ? keep(account, { raw: text, text: final, language, tone }) : '';
    // The id is '' when nothing was to be kept, and then there is no change to save.
    if (id) changed();
    return c.json({
      id,
      final_text: final,
      corrected_text: write(text, mannerOf(account, { tone: 'verbatim', english })),
      source_language: language,
      role_applied: role ? account.roles.some((known) => known.id === role) : null,
    });
  });

  app.post('/v1/enrich', (c) => {
    mayWork(c);
    const fields = jsonBody(c);
    const source = optionalText(fields, 'source_language') || 'auto';
    refuseTranslation(source, optionalText(fields, 'target_language'));
    const text = readText(fields);
    const variants = versions(
      c.get('account'),
      text,
      ['firm', 'formal', 'warm', 'concise'],
      isEnglishText(source, text),
    );
    // Four tones are tried for three places, so one pair of equal results still leaves three
    // variants. When all four differ, 'concise' is the one left out.
    return c.json({ variants: variants.slice(0, 3) });
  });

  app.post('/v1/solve', (c) => {
    mayWork(c);
    const fields = jsonBody(c);
    const text = readText(fields);
    const english = isEnglishText(optionalText(fields, 'source_language') || 'auto', text);
    return c.json({
      plan: 'This small service has no advice of its own. Below is your text, ready to send in different tones.',
      messages: versions(c.get('account'), text, ['none', 'formal', 'warm'], english),
    });
  });
}
