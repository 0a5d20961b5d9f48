import type { HeardLine, LineTranslation } from '../../shared/calls';
import type { CallsCore } from './core';
import type { CallRun } from './run';

export interface SubtitlesPorts {
  run(): Pick<CallRun, 'isShown' | 'session'>;
  pill: Pick<CallsCore['pill'], 'push'>;
  isTranslating(): boolean;
}

interface Subtitle {
  id: HeardLine['id'];
  orig: string;
  /** Empty while there is none. */
  trans: string;
  draft: boolean;
  isTransFinal: boolean;
}

const KEPT = 8;
const SHOWN = 4;
const JOINED = 3;
/** From the first change to the frame that shows it. */
const CAP_MS = 90;

const inOrder = (one: Subtitle, other: Subtitle) => Number(one.id) - Number(other.id);

const joined = (lines: readonly Subtitle[], text: 'orig' | 'trans') =>
  lines
    .slice(-JOINED)
    .flatMap((line) => line[text] || [])
    .join(' ');

/** One call's last lines, for the pill. */
export function createSubtitles({ run, pill, isTranslating }: SubtitlesPorts) {
  let cap: Subtitle[] = [];
  let isDue = false;
  let sent = '';

  function send(): void {
    isDue = false;
    if (!run().isShown()) return;
    const translating = isTranslating();
    const frame = {
      lines: cap
        .slice(-SHOWN)
        .map(({ id, orig, trans, draft }) => ({ id, orig, trans: translating ? trans : '', draft })),
      session: run().session,
      orig: joined(cap, 'orig'),
      trans: translating ? joined(cap, 'trans') : '',
      translating,
      newest: cap.at(-1)?.id ?? 0,
    };
    const told = JSON.stringify(frame);
    if (told === sent) return;
    sent = told;
    pill.push('hud-sub', { ...frame, at: Date.now() });
  }

  function capPush(): void {
    if (isDue) return;
    isDue = true;
    setTimeout(send, CAP_MS);
  }

  return {
    capOnLine({ id, text, draft }: HeardLine): void {
      const known = cap.find((line) => line.id === id);
      if (!text && !draft) cap = cap.filter((line) => line !== known);
      else if (known) Object.assign(known, { orig: text, draft });
      // One that is only put right now may be too old to be shown.
      else cap = [...cap, { id, orig: text, trans: '', draft, isTransFinal: false }].sort(inOrder).slice(-KEPT);
      capPush();
    },
    capTrans({ id, text, draft = false }: LineTranslation): void {
      const line = cap.find((known) => known.id === id);
      // A draft's comes late now and then.
      if (!line || (draft && line.isTransFinal)) return;
      line.trans = text;
      line.isTransFinal = !draft;
      capPush();
    },
  };
}
