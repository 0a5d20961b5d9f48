/*
 * Receives a recording in numbered pieces while it is being spoken, so that hearing can begin
 * before the end. A client opens a take, sends pieces in order, and finishes with the size and
 * hash of everything it sent; only a match is written down. Open takes live in a map inside this
 * function, so they are gone after a restart. A take ends by being finished, deleted, expired or
 * pushed out by newer ones.
 */
import { createHash, type Hash } from 'node:crypto';
import type { Context } from 'hono';
import type { Agents } from '../agents';
import type { Env, Service } from '../context';
import type { Hearing } from '../hearing';
import { formBody, formFile, formText, Refusal } from '../input';
import { newId } from '../state';
import { checkLanguage, mayWork, readWishes, writeDown } from './dictation';

/** A recording that arrives while it is spoken. */
interface Take {
  account: string;
  hearing: Hearing;
  whole: Hash;
  size: number;
  next: number;
  lastPiece: string;
  expiry: NodeJS.Timeout;
}

const TAKE_LIVES_MS = 15 * 60_000;
const TAKES_AT_ONCE = 4;
const TAKE_SIZE = 100_000_000;

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

export function liveRoutes({ app, ear, changed, answerOnce }: Service, agents: Agents) {
  const takes = new Map<string, Take>();

  // Stops the timer and releases the hearing along with the entry. An id that is already gone is
  // ignored.
  function drop(id: string) {
    const take = takes.get(id);
    if (!take) return;
    clearTimeout(take.expiry);
    takes.delete(id);
    take.hearing.drop();
  }

  function find(c: Context<Env>): [string, Take] {
    const id = c.req.param('id') ?? '';
    const take = takes.get(id);
    // Another account's take gets the same answer as one that does not exist.
    if (take?.account !== c.get('account').id) throw new Refusal(404, 'This live take is unknown.');
    return [id, take];
  }

  function add(take: Take, piece: Buffer) {
    // Checked before anything is written, so a refused piece leaves the hearing, the hash and the
    // size in agreement.
    if (take.size + piece.length > TAKE_SIZE) throw new Refusal(413, 'The recording is too long.');
    take.hearing.write(piece);
    take.whole.update(piece);
    take.size += piece.length;
  }

  app.post('/v1/live', async (c) => {
    mayWork(c);
    const form = formBody(c);
    if (!/^audio\/(webm|ogg)/.test(formText(form, 'content_type') ?? '')) {
      throw new Refusal(415, 'A live take must be WebM or Ogg.');
    }
    checkLanguage(formText(form, 'source_language') || 'auto');
    const account = c.get('account').id;
    const own = [...takes].filter(([, take]) => take.account === account);
    // A Map lists the oldest takes first. With four open, 4 - 4 + 1 drops one to make room. With
    // two open the sum is -1, and without Math.max slice would count from the end and drop one
    // needlessly.
    for (const [id] of own.slice(0, Math.max(0, own.length - TAKES_AT_ONCE + 1))) drop(id);
    const id = newId();
    // Runs from the opening and is not renewed by new pieces. Unref lets the process exit while a
    // take is still waiting.
    const expiry = setTimeout(() => drop(id), TAKE_LIVES_MS).unref();
    takes.set(id, {
      account,
      hearing: ear.open(),
      whole: createHash('sha256'),
      size: 0,
      next: 0,
      lastPiece: '',
      expiry,
    });
    return c.json({ id });
  });

  app.post('/v1/live/:id/audio', (c) => {
    const [, take] = find(c);
    const seq = Number(c.req.query('seq'));
    const piece = c.get('body');
    const digest = sha256(piece);
    // With next at 3, piece 3 is added; piece 2 with the same bytes is only answered again, not
    // added twice; anything else gets the 409. A missing seq becomes NaN, which matches neither.
    if (seq === take.next) {
      add(take, piece);
      take.next += 1;
      take.lastPiece = digest;
    } else if (seq !== take.next - 1 || digest !== take.lastPiece) {
      // The last piece once more only means that our answer was lost; anything else is out of step.
      throw new Refusal(409, `The next piece is ${take.next}.`);
    }
    return c.json({ next: take.next });
  });

  app.post('/v1/live/:id/finish', async (c) => {
    const [id, take] = find(c);
    const form = formBody(c);
    // Read before the tail is added, so that a refused wish leaves the take as it was.
    const wishes = readWishes(form);
    if (form.has('tail')) {
      if (formText(form, 'tail_seq') !== String(take.next)) throw new Refusal(409, `The next piece is ${take.next}.`);
      add(take, (await formFile(form, 'tail')).bytes);
    }
    // A hash cannot be updated after its digest is taken, so a copy is closed and the running one
    // stays usable.
    const digest = take.whole.copy().digest('hex');
    if (formText(form, 'size') !== String(take.size) || formText(form, 'sha256') !== digest) {
      drop(id);
      throw new Refusal(409, 'What arrived is not the whole recording.');
    }
    // From here on the timer must not drop the hearing while it is being finished, and further
    // requests no longer find the take.
    clearTimeout(take.expiry);
    takes.delete(id);
    const account = c.get('account');
    // The key has the same form as that of a plain dictation, so the same bytes give the same key
    // by either way.
    return c.json(
      await answerOnce(c, account.id + digest, async () =>
        writeDown(account, await take.hearing.end(), wishes, { agents, changed }),
      ),
    );
  });

  app.delete('/v1/live/:id', (c) => {
    const [id] = find(c);
    drop(id);
    return c.json({ ok: true });
  });
}
