/*
 * Keeps the notes and the clipboard history of an account. Both are changed in memory on the
 * account object, followed by a call to changed. Notes are stored in the order they were made and
 * sorted only when listed, while the clipboard is stored newest first.
 */
import type { Service } from '../context';
import { type Fields, invalid, jsonBody, optionalText, Refusal, textField } from '../input';
import { type Account, type Note, newId } from '../state';

const TITLE = 200;
const BODY = 100_000;
const CLIPS = 20;
const CLIP = 20_000;

/**
 * Takes over only the fields that were sent, so a missing one leaves the note's value alone and an
 * empty one clears it. Ids and timestamps in a request are ignored.
 */
function readPatch(fields: Fields): Partial<Note> {
  const patch: Partial<Note> = {};
  if ('title' in fields) patch.title = textField(fields, 'title', TITLE);
  if ('body' in fields) patch.body = textField(fields, 'body', BODY);
  if ('pinned' in fields) {
    if (typeof fields.pinned !== 'boolean') throw invalid('pinned', 'must be true or false');
    patch.pinned = fields.pinned;
  }
  return patch;
}

const sorted = (notes: Note[]) =>
  [...notes].sort(
    (one, other) => Number(other.pinned) - Number(one.pinned) || other.updated_at.localeCompare(one.updated_at),
  );

function find(account: Account, id: string): Note {
  const note = account.notes.find((known) => known.id === id);
  if (!note) throw new Refusal(404, 'This note no longer exists.');
  return note;
}

export function notesRoutes({ app, changed }: Service) {
  app.get('/v1/notes', (c) => c.json({ notes: sorted(c.get('account').notes) }));

  app.post('/v1/notes', (c) => {
    const fields = jsonBody(c);
    const source = optionalText(fields, 'source_history_id');
    const now = new Date().toISOString();
    // The order of the spreads counts: sent fields override the defaults, and the timestamps come
    // after them.
    const note: Note = {
      id: newId(),
      title: '',
      body: '',
      pinned: false,
      ...readPatch(fields),
      created_at: now,
      updated_at: now,
      ...(source ? { source_history_id: source } : {}),
    };
    c.get('account').notes.push(note);
    changed();
    return c.json(note, 201);
  });

  app.patch('/v1/notes/:id', (c) => {
    const note = find(c.get('account'), c.req.param('id'));
    // The patch is read before anything is assigned, so an invalid field leaves the note
    // untouched. Even an empty patch renews the time of change.
    Object.assign(note, readPatch(jsonBody(c)), { updated_at: new Date().toISOString() });
    changed();
    return c.json(note);
  });

  app.delete('/v1/notes/:id', (c) => {
    const account = c.get('account');
    // Find throws for an unknown id, so indexOf cannot give -1 here, with which splice would
    // remove the last note.
    account.notes.splice(account.notes.indexOf(find(account, c.req.param('id'))), 1);
    changed();
    return c.json({ ok: true });
  });

  const clips = (account: Account) => ({ items: account.clipboard });

  app.get('/v1/clipboard', (c) => c.json(clips(c.get('account'))));

  app.post('/v1/clipboard', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    const text = textField(fields, 'text', CLIP).trim();
    if (!text) throw invalid('text', 'must not be empty');
    const clip = { text, source: optionalText(fields, 'source') ?? '', created_at: new Date().toISOString() };
    // A text that is already there moves to the front with a new time and source instead of
    // appearing twice. Beyond twenty clips the oldest falls off.
    account.clipboard = [clip, ...account.clipboard.filter((known) => known.text !== text)].slice(0, CLIPS);
    changed();
    return c.json(clips(account));
  });

  app.delete('/v1/clipboard', (c) => {
    c.get('account').clipboard = [];
    changed();
    return c.json({ ok: true });
  });
}
