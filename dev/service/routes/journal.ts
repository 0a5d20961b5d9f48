/*
 * Reads, searches, edits and deletes the journal of the signed-in account, and keeps the app
 * details that clients report for its entries. The routes work directly on the account object in
 * memory and call changed after altering it. Voice clips live apart in the blob store under a name
 * built from the entry's id, so deleting an entry has to remove its clip as well.
 */
import type { Service } from '../context';
import { invalid, isRecord, jsonBody, queryNumber, Refusal, textField } from '../input';

const APP_FIELDS = ['name', 'c', 'l', 'cls', 'ear', 'ms', 'earMs', 'writerMs'];
const APPS_IN_A_REQUEST = 400;
const APPS_KEPT = 2500;

/** Journal ids as clients write them; nothing else may become a key. */
const isId = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-z-]{1,80}$/i.test(value);

/**
 * Only the listed fields are copied, and only when they hold a string or a number; other fields
 * are dropped silently, while a bad id or app refuses the request.
 */
function readApp(item: unknown): [string, Record<string, unknown>] {
  if (!isRecord(item) || !isId(item.id) || !isRecord(item.app)) throw invalid('items', 'must hold an id and an app');
  const { app } = item;
  const told = APP_FIELDS.filter((field) => ['string', 'number'].includes(typeof app[field]));
  return [item.id, Object.fromEntries(told.map((field) => [field, app[field]]))];
}

export function journalRoutes({ app, blobs, changed }: Service) {
  app.get('/v1/history', (c) => {
    const limit = queryNumber(c.req.query('limit'), 50, 1, 1000);
    return c.json({ items: c.get('account').history.slice(0, limit) });
  });

  app.get('/v1/history/search', (c) => {
    // Dropping empty pieces means that a blank query has no words, and every then holds for each
    // entry: it finds the whole journal in the chosen language.
    const words = (c.req.query('q') ?? '').toLowerCase().split(/\s+/).filter(Boolean);
    const language = c.req.query('lang') || 'all';
    const results = c.get('account').history.filter((entry) => {
      const text = `${entry.final_text}\n${entry.raw_text}`.toLowerCase();
      const spoken = language === 'all' || [entry.source_lang, entry.target_lang].includes(language);
      // Each word may stand anywhere in either text, also inside a longer word, so "art" finds
      // "start".
      return spoken && words.every((word) => text.includes(word));
    });
    return c.json({ results, count: results.length });
  });

  app.get('/v1/history/apps', (c) => c.json({ apps: c.get('account').history_apps }));

  app.post('/v1/history/apps', (c) => {
    const { items } = jsonBody(c);
    if (!Array.isArray(items)) throw invalid('items', 'must be a list');
    if (items.length > APPS_IN_A_REQUEST) throw invalid('items', `must have at most ${APPS_IN_A_REQUEST} entries`);
    const account = c.get('account');
    // New details replace the old ones for the same id as a whole. A replaced id keeps its place
    // and new ones normally join at the end, so the cut below drops the ones that came first.
    const all = { ...account.history_apps, ...Object.fromEntries(items.map(readApp)) };
    account.history_apps = Object.fromEntries(Object.entries(all).slice(-APPS_KEPT));
    changed();
    return c.json({ ok: true });
  });

  app.post('/v1/history/:id/edit', (c) => {
    const account = c.get('account');
    const entry = account.history.find(({ id }) => id === c.req.param('id'));
    if (!entry) throw new Refusal(404, 'This dictation is no longer in the journal.');
    const text = textField(jsonBody(c), 'final_text', 50_000);
    // Saving an unchanged text records no correction, so repeated saves do not raise the number of
    // edits.
    if (text !== entry.final_text) {
      // The old text must be recorded before the next line overwrites it.
      account.corrections.push({ before: entry.final_text, after: text, at: new Date().toISOString() });
      entry.final_text = text;
      changed();
    }
    return c.json(entry);
  });

  app.delete('/v1/history/:id', async (c) => {
    const account = c.get('account');
    const rest = account.history.filter(({ id }) => id !== c.req.param('id'));
    // Nothing was filtered out, so the id is not in this account's journal. The check stands
    // before the blob is touched, which keeps one account from removing a clip by another's id.
    if (rest.length === account.history.length) throw new Refusal(404, 'This dictation is no longer in the journal.');
    account.history = rest;
    changed();
    await blobs.remove(`voice-${c.req.param('id')}`);
    return c.json({ ok: true });
  });

  app.delete('/v1/history', async (c) => {
    const account = c.get('account');
    // Collected before the journal is emptied, because afterwards nothing would tell which clips
    // to remove.
    const clips = account.history.filter(({ voice }) => voice);
    account.history = [];
    changed();
    await Promise.all(clips.map(({ id }) => blobs.remove(`voice-${id}`)));
    return c.json({ ok: true });
  });
}
