import type { HistoryEntry } from '../../../shared/journal';
import type { ResultRecord } from '../../engine/home';
import { clockTime } from '../../kit/day';
import { type LanguagePair, langsOf } from '../../kit/languages';
import { hid } from '../../records/journal';

export interface LastItem {
  /** The journal's id; empty when there is none. */
  id: string;
  text: string;
  from: string;
  to: string;
  /** ISO 8601; empty when that is not known. */
  when: string;
}

/** What the window knows of the last text, and when it learned each of them. */
export interface LastSources {
  entry: HistoryEntry | undefined;
  entryAt: number;
  record: ResultRecord | null;
  recordAt: number;
  /** The engine's last text; also one that was sent after an outage. */
  text: string;
  textAt: number;
}

/** The languages of a result as a person reads them: the spoken one is known even when it was detected. */
export function pairOf({
  language,
  from,
  to,
  raw,
  styled,
}: Omit<ResultRecord, 'id' | 'number' | 'corrected'>): LanguagePair {
  const spoken = language.toLowerCase();
  return langsOf({
    // The service says "hy" of what it did not recognise, too.
    source_lang: spoken === 'hy' ? 'auto' : spoken,
    target_lang: to === from ? '' : to.toLowerCase(),
    raw_text: raw,
    final_text: styled,
  });
}

/** The newest dictation with its newest text. The journal's list is read seldom, and edited by hand. */
export function lastItem({ entry, entryAt, record, recordAt, text, textAt }: LastSources): LastItem | null {
  const listed = entry && {
    id: entry.id,
    text: entry.final_text || entry.raw_text || '',
    ...langsOf(entry),
    when: entry.created_at,
  };
  if (listed && (entryAt > textAt || !text)) return listed;
  if (!text) return null;
  if (record?.styled !== text) return listed?.text === text ? listed : { id: '', text, from: '', to: '', when: '' };
  if (listed && record.id && hid(record.id) === hid(listed.id)) return { ...listed, text };
  return { id: record.id, text, ...pairOf(record), when: new Date(recordAt).toISOString() };
}

/** "09:05", or with its day when that is not today. */
export function whenLabel(when: string, language: string, now = new Date()): string {
  const time = new Date(when);
  if (!when || Number.isNaN(time.getTime())) return '';
  const clock = clockTime(time);
  if (time.toDateString() === now.toDateString()) return clock;
  return `${time.toLocaleDateString(language, { day: 'numeric', month: 'short' })}, ${clock}`;
}
