/*
 * Manages the words an account brings to its writing: a dictionary, banned words, a short text
 * about the person, a learned lexicon, and professions with their term lists. Word lists from
 * requests pass through cleaned, which bounds their length and removes repeats. wordsRoutes is the
 * entry point and registers the other two groups itself, so a caller needs only that one.
 */
import { createHash } from 'node:crypto';
import type { Service } from '../context';
import { PROFESSIONS } from '../data/professions';
import { invalid, jsonBody, queryNumber, Refusal, textField, textList } from '../input';
import type { Account } from '../state';

const WORDS = 200;
const WORD_LENGTH = 80;
const BANNED = 50;
const BANNED_IN_A_REQUEST = 200;
const PROFESSIONS_AT_ONCE = 4;

/** Trimmed, cut, and each word once whatever its case. */
function cleaned(words: string[], most: number): string[] {
  // The lower-case form is the key and the first spelling the value, in order of arrival: 'Ada',
  // 'ada ' and 'Bob' become 'Ada' and 'Bob'.
  const seen = new Map<string, string>();
  for (const word of words) {
    const text = word.trim().slice(0, WORD_LENGTH);
    if (text && !seen.has(text.toLowerCase())) seen.set(text.toLowerCase(), text);
  }
  // The limit applies after repeats are gone, so they take up no room. What lies beyond it is
  // dropped from the end without an error.
  return [...seen.values()].slice(0, most);
}

/**
 * Offers the choice in two forms: selected holds the first profession, or '' when there is none,
 * and selected_ids holds them all. For terms only the number is sent, as the terms have a route of
 * their own.
 */
const catalogue = ({ professions }: Account) => ({
  options: PROFESSIONS.map(({ id, label, group, terms }) => ({ id, label, group, terms: terms.length })),
  selected: professions[0] ?? '',
  selected_ids: professions,
  max_selected: PROFESSIONS_AT_ONCE,
});

const profile = ({ about, banned_words }: Account) => ({ about, banned_words });

export function wordsRoutes(service: Service) {
  dictionaryRoutes(service);
  professionRoutes(service);
  const { app, changed } = service;

  app.get('/v1/writing-profile', (c) => c.json(profile(c.get('account'))));

  app.put('/v1/writing-profile', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    const about = 'about' in fields ? textField(fields, 'about', 1000).replace(/\s+/g, ' ').trim() : account.about;
    // null means that the field was not sent and the old list stays, whereas an empty list clears
    // it.
    const banned = 'banned_words' in fields ? textList(fields, 'banned_words', BANNED_IN_A_REQUEST) : null;
    // Assigned only after both fields have been read, so a refused banned_words does not leave a
    // changed about behind.
    account.about = about;
    if (banned) account.banned_words = cleaned(banned, BANNED);
    changed();
    return c.json(profile(account));
  });

  app.get('/v1/local/words', (c) => {
    const { dictionary, banned_words } = c.get('account');
    // The key depends on the content and order of the banned words alone, so it changes whenever
    // the list does.
    const key = createHash('sha256').update(JSON.stringify(banned_words)).digest('hex').slice(0, 16);
    // A client that sends back the key it holds gets null, meaning that its swaps still apply. An
    // empty list means instead that nothing is banned.
    const swaps = c.req.query('swaps_for') === key ? null : banned_words.map((word) => [word, '']);
    return c.json({ terms: dictionary, banned: banned_words, banned_key: key, swaps });
  });
}

function dictionaryRoutes({ app, changed }: Service) {
  app.get('/v1/dictionary', (c) => c.json({ terms: c.get('account').dictionary }));

  app.put('/v1/dictionary', (c) => {
    const account = c.get('account');
    account.dictionary = cleaned(textList(jsonBody(c), 'terms'), WORDS);
    changed();
    return c.json({ terms: account.dictionary });
  });

  app.post('/v1/dictionary/term', (c) => {
    const account = c.get('account');
    const before = account.dictionary.length;
    account.dictionary = cleaned([...account.dictionary, textField(jsonBody(c), 'term')], WORDS);
    changed();
    // A term already known in another case leaves the length unchanged, and so does one added to a
    // full dictionary of 200, where it is cut off the end. Both report added as false.
    return c.json({ terms: account.dictionary, added: account.dictionary.length > before });
  });

  app.get('/v1/lexicon', (c) => c.json({ words: c.get('account').lexicon }));

  app.delete('/v1/lexicon', (c) => {
    c.get('account').lexicon = {};
    changed();
    return c.json({ ok: true });
  });
}

function professionRoutes({ app, changed }: Service) {
  app.get('/v1/profession', (c) => c.json(catalogue(c.get('account'))));

  app.put('/v1/profession', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    // An older form names a single profession.
    const ids = 'professions' in fields ? textList(fields, 'professions') : [textField(fields, 'profession')];
    // Repeats and unknown ids go before the limit is checked, so five ids of which one is unknown
    // still pass.
    const known = [...new Set(ids)].filter((id) => PROFESSIONS.some((profession) => profession.id === id));
    if (known.length > PROFESSIONS_AT_ONCE) {
      throw invalid('professions', `the limit is ${PROFESSIONS_AT_ONCE} professions`);
    }
    account.professions = known;
    changed();
    return c.json(catalogue(account));
  });

  app.get('/v1/profession/:id/terms', (c) => {
    const profession = PROFESSIONS.find(({ id }) => id === c.req.param('id'));
    if (!profession) throw new Refusal(404, 'This profession is unknown.');
    const query = (c.req.query('q') ?? '').trim().toLowerCase();
    // Without a query the search text is '', which every term includes, so the whole list is
    // found.
    const found = profession.terms.filter((term) => term.toLowerCase().includes(query));
    const offset = queryNumber(c.req.query('offset'), 0, 0, Number.MAX_SAFE_INTEGER);
    const limit = queryNumber(c.req.query('limit'), 200, 1, 500);
    // total counts all matches and not just this page, so a client can tell whether more follow.
    return c.json({
      total: found.length,
      terms: found.slice(offset, offset + limit),
      excluded: c.get('account').excluded_terms,
    });
  });

  app.post('/v1/profession/terms/excluded', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    const term = textField(fields, 'term', WORD_LENGTH).trim();
    if (!term) throw invalid('term', 'must not be empty');
    // Removing the term in any case first keeps it from being listed twice when it is excluded
    // again with another spelling.
    const others = account.excluded_terms.filter((known) => known.toLowerCase() !== term.toLowerCase());
    // Only an explicit false lifts the exclusion; leaving the field out excludes the term.
    account.excluded_terms = fields.excluded === false ? others : [...others, term];
    changed();
    return c.json({ total: 0, terms: [], excluded: account.excluded_terms });
  });
}
