import type { HudBridge } from '../../shared/channels';
import { createAgentCard } from './agent';
import { createCall } from './call';
import { createCards } from './cards';
import { createChips } from './chips';
import { onPress } from './elements';
import { createFrame, isCard, isResting, type PageState } from './frame';
import { createHub } from './hub';
import { createLanguages } from './languages';
import { createLoop } from './loop';
import { createResult } from './result';
import { createStateHandler } from './state';
import { createSubtitles } from './subtitles';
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
  entered,
  moves: () => loop.hurry(),
  isAgentListening: () => agent.isListening(),
  isCallQuiet: () => subtitles.isQuiet(),
});
const loop = createLoop({ call, frame, callLevel, replyTo: () => result.replyTo, countDown });
const chips = createChips({ frame, words });
const cards = createCards({ call, frame, words, chips, result });
const hub = createHub({ call, frame, words, chips, result });
const subtitles = createSubtitles({ call, frame, words, openLanguages: () => void languages.openSubPick() });
const languages = createLanguages({ call, frame, words, subtitles });
const agent = createAgentCard({ call, frame, words });
const onState = createStateHandler({ frame, loop, words, chips, cards, result, hub, subtitles, agent });

function keepOpen(): void {
  hub.keepOpen();
  languages.keepOpen();
}

function entered(state: PageState): void {
  keepOpen();
  if (state === 'hover' || state === 'hub') loop.drawWaves();
  if (isCard(state)) {
    cards.startCountdown();
    void call('hover', { over: true, card: true, chip: false });
  }
}

function countDown(now: number): boolean {
  const state = frame.state();
  if (state === 'agent') return agent.countDown(now);
  if (isCard(state)) cards.countDown(now);
  return isCard(state);
}

/** The buttons of a quiet call come and go with the pointer. */
function pointerMoved(): void {
  if (frame.state() === 'sub' && subtitles.isQuiet()) frame.target();
}

function listenToPointer(): void {
  const { pill } = frame;
  // Side buttons are triggers.
  document.addEventListener('pointerdown', ({ button }) => void (button < 3 && call('pressed')), { capture: true });
  const pointerCame = () => {
    keepOpen();
    if (frame.state() === 'idle') frame.go('hover');
    if (frame.state() === 'hover') void hub.prefetchHub();
    void call('hover', { over: true, card: frame.isOpen(), chip: false });
    pointerMoved();
  };
  // Pointer events miss that the pointer leaves the window.
  pill.addEventListener('mouseenter', pointerCame);
  // It may have come to rest under the pointer.
  pill.addEventListener('mousemove', (event) => {
    if (frame.pointerIsHere(event, pointerLeft) && frame.state() === 'idle' && frame.spring.arrived()) pointerCame();
  });
  const pointerLeft = () => {
    if (frame.state() === 'hover') frame.go('idle');
    hub.left();
    languages.left();
    void call('hover', { over: frame.isOpen(), card: frame.isOpen(), chip: frame.state() === 'done' });
    pointerMoved();
  };
  pill.addEventListener('mouseleave', pointerLeft);
  pill.addEventListener('click', () => {
    if (!isResting(frame.state())) return;
    const seen = frame.stillSeen();
    if (seen === 'done') cards.openCard('menu');
    else if (seen === null) void call('toggle');
  });
  pill.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    if (isResting(frame.state())) void hub.openHub();
    else if (frame.state() === 'sub') void languages.openSubPick();
  });
  // The capsule may be at rest again before a press in a card has reached it.
  for (const card of pill.querySelectorAll('.pcard'))
    card.addEventListener('click', (event) => event.stopPropagation());
  onPress('okBtn', () => call('accept'));
  onPress('xBtn', () => call('cancel'));
  onPress('retryBtn', () => call('retry'));
}

function hearMicrophone(bars: unknown): void {
  if (!Array.isArray(bars) || !bars.length) return;
  const loudest = [...bars].sort((a, b) => b - a).slice(0, LOUDEST);
  loop.hearMicrophone(loudest.reduce((sum, bar) => sum + bar, 0) / loudest.length);
}

function hearCall(level: unknown): void {
  callLevel.lv = typeof level === 'number' ? level : 0;
  if (frame.state() === 'sub' && callLevel.lv > 0.05) loop.wake();
}

async function fetchAgentCard(): Promise<void> {
  const reply = await call('agent-card');
  if (reply.ok && reply.card && !agent.holdsCard()) agent.onAgent(reply.card);
}

listenToPointer();
words.relabel();
loop.wake();
void document.fonts.ready.then(() => frame.target());
hud.onState(onState);
hud.onLevel(hearMicrophone);
hud.onSub(subtitles.onSub);
hud.onSubLevel(hearCall);
hud.onAgent(agent.onAgent);
void fetchAgentCard();

// For looking into a running pill.
const handle = { go: frame.go, state: frame.state, onState, onSub: subtitles.onSub, onAgent: agent.onAgent };
Object.assign(globalThis, { __pill: { ...handle, openCard: cards.openCard, sub: subtitles.pair } });
