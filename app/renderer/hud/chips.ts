import { byId } from './elements';
import type { Frame } from './frame';
import type { Words } from './words';

export type Chips = ReturnType<typeof createChips>;

/** The short lines: what has become of a dictation or a press. */
export function createChips({ frame, words }: { frame: Frame; words: Words }) {
  const picture = byId('dappI') as HTMLImageElement;

  return {
    /** Where the text went and how long it took; either may be unknown. */
    inserted(app = '', appIcon = '', ms = 0): void {
      const isKnown = Boolean(app && appIcon);
      byId('dtxt').textContent = words.tr(isKnown ? 'Вставлено в' : 'Вставлено');
      byId('dapp').hidden = !isKnown;
      byId('dappN').textContent = app;
      if (isKnown) picture.src = appIcon;
      byId('dms').textContent = ms ? words.fmtS(ms) : '';
      frame.go('done');
    },

    toPill(text: string, showsKeys = false): void {
      byId('copiedTxt').textContent = text;
      byId('copiedKeys').hidden = !showsKeys;
      frame.go('copied');
    },

    writing(text = ''): void {
      // The dots beside it rise by themselves.
      byId('wword').textContent = text.replace(/…$/, '') || words.tr('Пишу');
      if (frame.state() === 'write') frame.target();
      else frame.go('write');
    },

    failed(text: string, isKept: boolean): void {
      byId('errTxt').textContent = text || words.tr('Не расслышал — попробуйте ещё');
      byId('retryBtn').hidden = !isKept;
      frame.go('err');
    },

    /** A reply that was said into a call: no failure, so nothing warns. */
    said(text: string): void {
      this.failed(text, false);
      frame.pill.classList.add('is-said');
      frame.target();
    },
  };
}
