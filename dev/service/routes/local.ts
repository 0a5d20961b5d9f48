/*
 * Records dictations that were made on the client's side, in batches that can be sent again
 * without being counted twice. All entries are checked first, then sorted into fresh and repeated
 * by their client id, and the fresh ones are kept and remembered on the account.
 */
import type { Service } from '../context';
import { invalid, isRecord, jsonBody } from '../input';
import { keep } from '../journal';

const AT_ONCE = 50;

interface Report {
  client: string;
  raw: string;
  text: string;
  language: string;
  at: number;
}

function readReport(entry: unknown): Report {
  if (!isRecord(entry)) throw invalid('entries', 'must hold records');
  const { client_id, raw_text, final_text, source_lang, at_ms } = entry;
  if (typeof client_id !== 'string' || !/^[0-9a-z-]{1,80}$/i.test(client_id)) throw invalid('client_id', 'is no key');
  if (typeof raw_text !== 'string' || typeof final_text !== 'string') throw invalid('final_text', 'must be a text');
  // The bound stays below 8.64e15 milliseconds, the most a Date can hold. Times beyond it, NaN and
  // missing ones become now.
  const at = typeof at_ms === 'number' && Math.abs(at_ms) < 8e15 ? at_ms : Date.now();
  const language = typeof source_lang === 'string' ? source_lang : 'en';
  return { client: client_id, raw: raw_text, text: final_text, language, at };
}

/** Dictations that the person's computer heard and wrote by itself. */
export function localRoutes({ app, changed }: Service) {
  app.post('/v1/local/charge', (c) => {
    const account = c.get('account');
    const { entries } = jsonBody(c);
    if (!Array.isArray(entries) || entries.length > AT_ONCE)
      throw invalid('entries', `must be a list of at most ${AT_ONCE}`);
    // One bad entry throws here, before anything is kept, so a batch is never half recorded.
    const reports = entries.map(readReport);
    const fresh = reports.filter(({ client }, at) => {
      const repeated = reports.findIndex((other) => other.client === client) !== at;
      // Asks for an own key, not a truthy value, because private dictations are remembered with an
      // empty id. If b was reported before, the batch a, b, a charges 1 and counts 2 duplicates.
      return !repeated && !Object.hasOwn(account.reported, client);
    });
    const ids = fresh.flatMap((report) => {
      // A private dictation is counted but leaves no words behind.
      const id = report.text.trim() ? keep(account, { ...report, tone: 'none' }) : '';
      account.reported[report.client] = id;
      // An empty array vanishes in flatMap, so ids can be shorter than the charged count.
      return id || [];
    });
    changed();
    return c.json({ charged: fresh.length, duplicates: reports.length - fresh.length, ids });
  });
}
