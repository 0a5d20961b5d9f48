import { isRecord } from '../core/records';
import type { Clip } from '../core/store';

/**
 * The same text copied here and on the phone is one clip, with the later time; newest first. Changes `history` and says
 * whether it did.
 */
export function mergeClips(history: Clip[], incoming: readonly Clip[], max: number): boolean {
  let changed = false;
  for (const clip of incoming) {
    const text = clip.text.trim();
    const known = history.find((other) => other.text === text);
    if (!text || (known && known.at >= clip.at)) continue;
    if (known) known.at = clip.at;
    else history.push({ text, at: clip.at });
    changed = true;
  }
  if (!changed) return false;
  history.sort((one, other) => other.at - one.at);
  if (max > 0) history.splice(max);
  return true;
}

/** The service's list. A clip without a readable time must not push out a fresh one. */
export function remoteEntries(body: unknown): Clip[] {
  const items = isRecord(body) && Array.isArray(body.items) ? body.items : [];
  return items.filter(isRecord).flatMap(({ text, created_at: createdAt }) => {
    const at = typeof createdAt === 'string' ? Date.parse(createdAt) : 0;
    return typeof text === 'string' ? [{ text, at: at || 0 }] : [];
  });
}
