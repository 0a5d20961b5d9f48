import type { PillBase, PillExtras, PillState } from '../../shared/pill';
import type { createAgentCard } from './agent';
import type { Cards } from './cards';
import type { Chips } from './chips';
import { byId } from './elements';
import type { Frame } from './frame';
import type { Hub } from './hub';
import type { Loop } from './loop';
import type { Result } from './result';
import type { Subtitles } from './subtitles';
import type { Words } from './words';

type Extras = PillExtras['recording'] &
  PillExtras['processing'] &
  PillExtras['done'] &
  PillExtras['error'] &
  PillExtras['notice'] &
  PillExtras['calls'];

/** Any message of the main process, whatever it leaves out. */
export type StateMessage = Partial<PillBase & Extras> & { state?: PillState; parked?: true; unparked?: true };

export interface StatePorts {
  frame: Frame;
  loop: Loop;
  words: Words;
  chips: Chips;
  cards: Cards;
  result: Result;
  hub: Hub;
  subtitles: Subtitles;
  agent: ReturnType<typeof createAgentCard>;
}

/** The main process tells what a dictation is doing; the page only shows it. */
export function createStateHandler(ports: StatePorts): (message?: StateMessage) => void {
  const { frame, loop, words, chips, cards, result, hub, subtitles, agent } = ports;

  /** The language comes before the hints, which are said in it. */
  function takeSurroundings(message: StateMessage): void {
    if (message.theme) document.documentElement.dataset.theme = message.theme === 'light' ? 'light' : 'dark';
    if (typeof message.flat === 'boolean') document.documentElement.classList.toggle('is-flat', message.flat);
    if (typeof message.losesPointer === 'boolean') frame.doubtPointer(message.losesPointer);
    if (typeof message.muted === 'boolean') frame.mute(message.muted);
    if (message.lang) words.speak(message.lang);
    if (message.strings) {
      agent.takeWords(message.strings.agent);
      byId('retryTxt').textContent = message.strings.retry;
    }
    if (typeof message.hotkey === 'string') showKey(message.hotkey, words);
    if (message.keyLabel) showMacKey(message.keyLabel, words);
    if (message.pasteKey) {
      showPasteKey(message.pasteKey);
      result.pasteKey = message.pasteKey;
    }
    if (typeof message.text === 'string') result.text = message.text;
    if (message.historyId !== undefined) result.historyId = message.historyId;
  }

  function done(message: StateMessage): void {
    result.dictation += 1;
    result.app = message.app ?? '';
    result.ms = Number(message.ms) || 0;
    result.missing = message.missing ?? '';
    if (message.copied) chips.toPill(words.tr('Скопировано'), true);
    else if (message.pasted) chips.inserted(result.app, message.appIcon, result.ms);
    else cards.openCard('copy');
  }

  const states: Record<string, (message: StateMessage) => void> = {
    recording({ replyTo = '' }) {
      result.replyTo = replyTo;
      if (frame.state() !== 'listen') frame.go('listen');
    },
    processing: ({ busy }) => chips.writing(busy),
    done,
    error: ({ error = '', kept }) => chips.failed(error, kept === true),
    notice: ({ notice = '', tone, kept }) =>
      tone === 'said' ? chips.said(notice) : chips.failed(notice, kept === true),
    calls({ calls }) {
      subtitles.renderPair(calls);
      if (frame.state() !== 'sub' && frame.state() !== 'subpick') subtitles.show();
      // Another language may have come along, whose words are longer.
      else frame.target();
    },
    agent: agent.show,
  };
  const aboutDictation = ['recording', 'processing', 'done', 'error', 'notice'];

  return (message = {}) => {
    if (message.parked) {
      hub.forget();
      return frame.hide();
    }
    frame.show();
    if (message.unparked) return;
    const { state = 'idle', sentAt } = message;
    if (typeof sentAt === 'number' && state !== 'idle') loop.tellWhenDrawn(state, sentAt);
    takeSurroundings(message);
    if (aboutDictation.includes(state)) result.news += 1;
    const show = Object.hasOwn(states, state) ? states[state] : undefined;
    if (show) return show(message);
    frame.go('idle');
    subtitles.end();
  };
}

function showKey(hotkey: string, words: Words): void {
  byId('hoverKey').hidden = hotkey === 'none';
  if (/^mouse\d$/i.test(hotkey)) words.label(byId('hoverKey'), 'Боковая кнопка');
  else if (hotkey === 'held') showChord('Ctrl Ctrl');
  else showChord(hotkey.replaceAll('Control', 'Ctrl').replaceAll('+', ' + ') || 'Ctrl + Space');
  const texts: Record<string, string> = { held: '— удерживайте и говорите', none: 'Нажмите и говорите' };
  words.label(byId('hoverTxt'), texts[hotkey] ?? '— говорить');
}

function showMacKey(label: string, words: Words): void {
  showChord(label);
  words.label(byId('hoverTxt'), label === 'fn' ? '— удерживайте и говорите' : '— говорить');
}

/** The same in every language. */
function showChord(keys: string): void {
  const key = byId('hoverKey');
  delete key.dataset.tr;
  key.textContent = keys;
}

/** "⌘V" as two keys, without the "+" that other systems write between them. */
function showPasteKey(chord: string): void {
  const hint = byId('copiedKeys');
  const [first, second, ...more] = hint.querySelectorAll('kbd');
  if (!first || !second || more.length) return;
  first.textContent = chord.slice(0, -1);
  second.textContent = chord.slice(-1);
  hint.querySelector('i')?.remove();
}
