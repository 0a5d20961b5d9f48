import type { HudBridge } from '../../shared/channels';
import { createCall } from './call';
import { createCards } from './cards';
import { createChips } from './chips';
import { onPress } from './elements';
import { createFrame, isCard } from './frame';
import { createHub } from './hub';
import { createLoop } from './loop';
import { createResult } from './result';
import { createStateHandler } from './state';
import { createWords } from './words';

declare const hud: HudBridge;

const LOUDEST = 8;

const call = createCall(hud);
const words = createWords();
const result = createResult();
const callLevel = { lv: 0, lvS: 0 };

const frame = createFrame({
  call,
  entering(state) {
    if (state === 'listen') loop.startTimer();
  },
  entered(state) {
    loop.wake();
    hub.keepOpen();
    if (state === 'hover' || state === 'hub') loop.drawWaves();
    if (!isCard(state)) return;
    cards.startCountdown();
    void call('hover', { over: true, card: true, chip: false });
  },
  isAgentListening: () => false,
  isCallQuiet: () => true,
});
const loop = createLoop({
  call,
  frame,
  callLevel,
  replyTo: () => result.replyTo,
  countDown(now) {
    if (!isCard(frame.state())) return false;
    cards.countDown(now);
    return true;
  },
});
const chips = createChips({ frame, words });
const cards = createCards({ call, frame, words, chips, result });
const hub = createHub({ call, frame, words, chips, result });
const onState = createStateHandler({
  frame,
  loop,
  words,
  chips,
  cards,
  result,
  showCall() {},
  showAgent() {},
  takeAgentWords() {},
});

function listenToPointer(): void {
  const { pill } = frame;
  pill.addEventListener('pointerenter', () => {
    hub.keepOpen();
    if (frame.state() === 'idle') frame.go('hover');
    if (frame.state() === 'hover') void hub.prefetchHub();
    void call('hover', { over: true, card: frame.isOpen(), chip: false });
  });
  pill.addEventListener('pointerleave', () => {
    if (frame.state() === 'hover') frame.go('idle');
    hub.left();
    void call('hover', { over: frame.isOpen(), card: frame.isOpen(), chip: frame.state() === 'done' });
  });
  pill.addEventListener('click', () => {
    if (frame.state() === 'idle' || frame.state() === 'hover') void call('toggle');
  });
  pill.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    if (frame.state() === 'idle' || frame.state() === 'hover') void hub.openHub();
  });
  onPress('okBtn', () => call('accept'));
  onPress('xBtn', () => call('cancel'));
  onPress('retryBtn', () => call('retry'));
}

function listenToMurvo(): void {
  hud.onState(onState);
  hud.onLevel((bars) => {
    if (!Array.isArray(bars) || !bars.length) return;
    const loudest = [...bars].sort((a, b) => b - a).slice(0, LOUDEST);
    loop.hearMicrophone(loudest.reduce((sum, bar) => sum + bar, 0) / loudest.length);
  });
}

listenToPointer();
words.relabel();
loop.wake();
Object.assign(globalThis, { __pill: { go: frame.go, state: frame.state, onState, openCard: cards.openCard } });
void document.fonts.ready.then(() => frame.target());
listenToMurvo();
