/*
 * Fills the card that shows a dictated text and wires its buttons once, when it is created.
 * Presses go out through `call`, and the replies come back as a chip or as new words in the card.
 * The text lives in the shared `result`, which copying, inserting, keeping and restyling all read
 * or change. A newer dictation can replace it during a wait, so most handlers compare a counter
 * from before the wait with the present one before they touch the page. The countdown moves only
 * when `countDown` is called with the time of a frame.
 */
import { HUD_CHIP_MS, HUD_DONE_MS } from '../../shared/pill';
import type { Call } from './call';
import type { Chips } from './chips';
import { createCountdown } from './countdown';
import { byId, onPress } from './elements';
import { type Frame, isCard } from './frame';
import type { Result } from './result';
import type { Words } from './words';

/** So that the tick on the button is seen. */
const SHOW_TICK_MS = 460;

/** The restyles that are one press away. */
const WAYS = {
  short: { kind: 'tone', id: 'concise' },
  formal: { kind: 'tone', id: 'formal' },
  warm: { kind: 'tone', id: 'warm' },
  en: { kind: 'lang', id: 'en' },
} as const;

export interface CardPorts {
  call: Call;
  frame: Frame;
  words: Words;
  chips: Chips;
  result: Result;
}

export type Cards = ReturnType<typeof createCards>;

/** The card with the dictated text: to copy, insert again, keep, or write in another way. */
export function createCards({ call, frame, words, chips, result }: CardPorts) {
  const { tr, fmtS } = words;
  const text = byId('ctext');
  const note = byId('cnew');
  const countdown = createCountdown(HUD_DONE_MS, byId('cbar'), () => void call('close'));
  const copy = byId('cCopy');
  // Counts the presses on all the ways together, so that only the latest one may change the text.
  let rewriteSeq = 0;

  function showNote(words: string): void {
    note.textContent = words;
    note.classList.toggle('is-on', Boolean(words));
  }

  function showWays(on: boolean): void {
    byId('cways').classList.toggle('is-on', on);
    byId('cWays').classList.toggle('is-on', on);
  }

  // The order matters: a missing clipboard and a missing keyboard have their own advice, and any
  // other name is put into the install command as a package. With nothing missing, the text is on
  // the clipboard and only the paste is left to the user.
  function reason(): string {
    const { missing } = result;
    if (missing === 'clipboard') return tr('курсор не в поле · текст сохранён здесь и в журнале');
    // A command is the same in every language; that for a keyboard is too long to stand here.
    const cure = missing === 'keyboard' ? `Murvo → ${tr('Настройки')}` : `sudo apt install ${missing}`;
    if (missing) return `${tr('Чтобы текст вставлялся в другие программы')}: ${cure}`;
    return tr(`Текст скопирован — вставьте сами: ${result.pasteKey}`);
  }

  // The same elements serve every opening, so the swap, the note, the open ways and the tick of
  // the last one are cleared first. `frame.go` comes at the end because it measures the card with
  // its new text.
  function openCard(kind: 'menu' | 'copy'): void {
    text.textContent = result.text;
    text.classList.remove('is-swap');
    showNote('');
    showWays(false);
    copy.classList.remove('is-done');
    byId('cCopyT').textContent = tr('Копировать');
    // An unknown app or a time of 0 drops out together with its dot.
    const where = [result.app && tr('в «%1»', result.app), result.ms && fmtS(result.ms)].filter(Boolean).join(' · ');
    byId('chT').textContent = tr(kind === 'copy' ? 'Некуда вставить' : 'Вставлено');
    byId('chS').textContent = kind === 'copy' ? reason() : where;
    frame.go(kind);
  }

  /** Waits for an answer. Null when a newer dictation has taken the pill meanwhile. */
  async function answerTo<Reply>(question: Promise<Reply>): Promise<Reply | null> {
    // Read before the wait; read after it, the number would only be compared with itself.
    const { news } = result;
    const reply = await question;
    return news === result.news ? reply : null;
  }

  async function doCopy(): Promise<void> {
    if (!isCard(frame.state())) return;
    // `answerTo` guards only the wait for the reply. A dictation may also arrive while the tick is
    // shown, so the number is kept for a second check.
    const { news } = result;
    const reply = await answerTo(call('copy', { text: result.text }));
    if (!reply) return;
    copy.classList.toggle('is-done', reply.ok);
    byId('cCopyT').textContent = tr(reply.ok ? 'Готово' : 'Не вышло');
    setTimeout(() => {
      if (news === result.news) chips.toPill(tr(reply.ok ? 'Скопировано' : 'Не скопировалось'), reply.ok);
    }, SHOW_TICK_MS);
  }

  async function insertAgain(): Promise<void> {
    const reply = await answerTo(call('insert', { text: result.text }));
    if (!reply) return;
    if (!reply.ok) return chips.toPill(tr('Курсор не в поле — щёлкните, куда вставить'));
    chips.inserted();
    // Must follow `inserted`, whose change of state clears the frame's timers and would take this
    // one along. A later change of state cancels the closing in the same way.
    frame.later(() => void call('close'), HUD_CHIP_MS);
  }

  async function openMurvo(): Promise<void> {
    if (await answerTo(call('open'))) chips.toPill(tr('Открываю Murvo…'));
  }

  async function keepAsNote(): Promise<void> {
    const reply = await answerTo(call('note', { text: result.text, historyId: result.historyId }));
    if (reply) chips.toPill(tr(reply.ok ? 'В заметках' : 'Не сохранилось'));
  }

  // Asks for the text in another way and puts the reply in its place. The reply counts only if no
  // other way was pressed since, a card is still open and the dictation is the same; otherwise
  // `result` keeps its text.
  async function restyle(button: HTMLElement, way: keyof typeof WAYS): Promise<void> {
    const sequence = ++rewriteSeq;
    const { dictation } = result;
    const since = performance.now();
    button.classList.add('is-busy');
    text.classList.add('is-swap');
    const reply = await call('restyle', WAYS[way]);
    // Comes before the checks, because an outdated reply returns early and would leave its button
    // busy. The swap mark is shared by all the ways, so it waits for the latest reply.
    button.classList.remove('is-busy');
    // The next way's answer is still to come.
    if (sequence !== rewriteSeq) return;
    text.classList.remove('is-swap');
    if (!isCard(frame.state()) || dictation !== result.dictation) return;
    if (reply.ok && reply.text) {
      // From here on copying, inserting and keeping use the new wording.
      result.text = reply.text;
      text.textContent = reply.text;
      showNote(`${button.textContent} · ${fmtS(performance.now() - since)}`);
    } else showNote(tr('Не получилось — текст прежний'));
    // The new text or the note may have changed the card's height.
    frame.target();
  }

  onPress('cCopy', doCopy);
  onPress('cAgain', insertAgain);
  onPress('cOpen', openMurvo);
  onPress('cNote', keepAsNote);
  onPress('cxBtn', () => call('close'));
  onPress('cWays', () => {
    showWays(!byId('cWays').classList.contains('is-on'));
    frame.target();
  });
  for (const button of byId('cways').querySelectorAll('button')) {
    button.addEventListener('click', () => {
      const way = button.dataset.way ?? '';
      // A button without a way gives an empty string, which is no key of `WAYS`, so its press does
      // nothing.
      if (way in WAYS) void restyle(button, way as keyof typeof WAYS);
    });
  }
  // In any state but done the press has no effect.
  onPress('doneRow', () => frame.state() === 'done' && openCard('menu'));

  return {
    openCard,
    startCountdown: countdown.restart,
    /** Stands still while the pointer is over the card. */
    countDown: (now: number) => countdown.tick(now, frame.isUnderPointer()),
  };
}
