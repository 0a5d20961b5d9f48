import type { PillState } from '../../shared/pill';
import { movingSurfaceOf, paintRibbon, type RibbonShape, type Surface, surfaceOf } from '../kit/ribbon';
import { createVoice } from '../kit/voice';
import type { Call } from './call';
import { byId } from './elements';
import { type Frame, isCard } from './frame';

/** A little early, so that a screen of 60 pictures a second misses none. */
const FRAME_MS = 1000 / 60 - 2;
/** For what moves slowly: a call's ribbon, a time running out. */
const SLOW_FRAME_MS = 1000 / 30;
/** So long the display's beat is kept without asking for one of its frames. */
const BEAT_MS = 2000;
const STILL = 0.002;
const LIGHT_MS = 50;

/** How loud the call is, as it was told and as it is drawn. */
export interface CallLevel {
  lv: number;
  lvS: number;
}

export interface LoopPorts {
  call: Call;
  frame: Frame;
  callLevel: CallLevel;
  /** Whom a recording is said to in a call; "" elsewhere. */
  replyTo(): string;
  /** Runs down the time after which the open card closes. False: it closes by no time. */
  countDown(now: number): boolean;
}

const within = (value: number) => Math.min(1, Math.max(0, value));
const canvas = (id: string) => byId(id) as HTMLCanvasElement;

export type Loop = ReturnType<typeof createLoop>;

/** Everything on the pill that moves, in one chain of frames that ends when nothing does. */
export function createLoop(ports: LoopPorts) {
  const { frame, callLevel } = ports;
  const timer = byId('timer');
  const surfaces = { listen: canvas('rib'), write: canvas('wr'), sub: canvas('sr'), card: canvas('cr') };
  const lights = [byId('halo'), byId('bed')];
  const voice = createVoice();
  let micLvl = 0;
  let lvS = 0;
  let clock = 0;
  let t0 = 0;
  let prev = performance.now();
  let looping = false;
  let waiting = 0;
  let beatAt = 0;
  let lastLv = '';
  let litAt = 0;
  let drawnFor: { state: PillState; sentAt: number } | null = null;

  /** Rises fast and falls slowly. */
  const follow = (from: number, to: number, seconds: number, up: number, down: number) =>
    from + (to - from) * Math.min(1, seconds * (to > from ? up : down));

  const paint = (surface: Surface | null, shape: (width: number) => RibbonShape) =>
    surface && paintRibbon(surface, voice, clock, shape(surface.width));
  const draw = (canvas: HTMLCanvasElement, shape: (width: number) => RibbonShape) =>
    paint(movingSurfaceOf(canvas), shape);

  function timerText(now: number): string {
    const seconds = Math.max(0, Math.floor((now - t0) / 1000));
    const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
    return ports.replyTo() ? `→ ${ports.replyTo()}  ${time}` : time;
  }

  function listen(now: number, seconds: number): void {
    const level = within((micLvl - 0.04) / 0.6);
    voice.push(now, level);
    lvS = follow(lvS, level, seconds, 22, 5);
    clock += seconds * (0.5 + 1.5 * lvS);
    draw(surfaces.listen, (width) => ({ half: width / 2 - 8, full: 14, drift: voice.drift(now), level: lvS }));
    const text = timerText(now);
    const shown = timer.textContent ?? '';
    if (text === shown) return;
    timer.textContent = text;
    if (text.length !== shown.length) frame.target();
  }

  function hearCall(now: number, seconds: number): void {
    const level = within((callLevel.lv - 0.05) / 0.7);
    voice.push(now, level);
    callLevel.lvS = follow(callLevel.lvS, level, seconds, 14, 4);
    clock += seconds * (0.4 + 1.2 * callLevel.lvS);
    const shape = { full: 10, drift: voice.drift(now), level: callLevel.lvS, body: 0.55 + 0.45 * callLevel.lvS };
    draw(surfaces.sub, (width) => ({ half: width / 2 - 6, ...shape }));
  }

  function drawCalm(now: number): void {
    if (frame.state() === 'write') {
      draw(surfaces.write, (width) => ({ half: width / 2 - 6, full: 11, level: 0.15, body: 0.62, detail: 0 }))?.read(
        now,
      );
    } else if (isCard(frame.state())) {
      const shape = { full: 6.5, level: 0.1, body: 0.7, detail: 0, glow: 0.6 };
      draw(surfaces.card, (width) => ({ half: width / 2 - 5, ...shape }));
    }
  }

  const soundsCall = () => callLevel.lvS > 0.004 || callLevel.lv > 0.05;

  /** When the next frame is due; null when nothing moves any more. */
  function pace(isCounting: boolean): number | null {
    const state = frame.state();
    if (state === 'write' || !frame.spring.arrived()) return FRAME_MS;
    // The microphone's level comes no more often, and nothing on so small a ribbon goes further than two pixels.
    if (state === 'listen') return SLOW_FRAME_MS;
    if (state === 'sub') return soundsCall() ? SLOW_FRAME_MS : null;
    return isCounting || lvS >= STILL ? SLOW_FRAME_MS : null;
  }

  /** Round the whole pill, so it costs as much as the ribbon: a third of the frames is plenty for something so soft. */
  function light(now: number): void {
    const lv = lvS.toFixed(2);
    if (lv === lastLv || now - litAt < LIGHT_MS) return;
    for (const element of lights) element.style.setProperty('--lv', lv);
    lastLv = lv;
    litAt = now;
  }

  function loop(now: number): void {
    // A fast screen gets every second or fourth of its pictures.
    if (now - prev < FRAME_MS && !drawnFor) {
      requestAnimationFrame(loop);
      return;
    }
    beatAt = now;
    step(now);
  }

  function step(now: number): void {
    const seconds = within((now - prev) / 1000 / 0.05) * 0.05;
    prev = now;
    frame.stepSpring(now);
    if (drawnFor) {
      const { state, sentAt } = drawnFor;
      drawnFor = null;
      void ports.call('drawn', { state, ms: Date.now() - sentAt });
    }

    const state = frame.state();
    if (state === 'listen') listen(now, seconds);
    else {
      lvS = follow(lvS, 0, seconds, 5, 5);
      if (state === 'sub') hearCall(now, seconds);
      else clock += seconds * 0.4;
      drawCalm(now);
    }
    const isCounting = ports.countDown(now);
    frame.reportSettled();
    light(now);
    askAgain(pace(isCounting));
  }

  function askAgain(ms: number | null): void {
    looping = ms !== null;
    if (ms === null) return;
    if (ms === FRAME_MS) {
      requestAnimationFrame(loop);
      return;
    }
    // The ribbon's pictures go past the page, and a display frame would take the whole page along. Drawn in the middle
    // between two frames, each of them is there for its own.
    const due = prev + ms;
    const draw = () => {
      waiting = 0;
      if (due - beatAt > BEAT_MS || performance.now() - due > ms) requestAnimationFrame(loop);
      else step(due);
    };
    waiting = window.setTimeout(draw, Math.max(1, due + FRAME_MS / 2 - performance.now()));
  }

  /** Starts the frames again. */
  function wake(): void {
    if (looping) return;
    looping = true;
    prev = performance.now() - SLOW_FRAME_MS / 2;
    frame.spring.rouse(prev);
    requestAnimationFrame(loop);
  }

  return {
    wake,
    /** The capsule moves: no waiting for the next slow frame. */
    hurry(): void {
      wake();
      if (!waiting) return;
      clearTimeout(waiting);
      waiting = 0;
      requestAnimationFrame(loop);
    },

    /** The still picture beside the key and in the menu. */
    drawWaves(): void {
      for (const wave of frame.pill.querySelectorAll<HTMLCanvasElement>('.wave')) {
        paint(surfaceOf(wave), (width) => ({
          half: width / 2 - 3,
          full: 7,
          level: 0.1,
          body: 0.8,
          detail: 0,
          glow: 0.6,
        }));
      }
    },

    /** Before the pill is measured with it. */
    startTimer(): void {
      t0 = performance.now();
      voice.clear();
      // The last thing that was heard belongs to the recording before.
      micLvl = 0;
      timer.textContent = timerText(t0);
    },
    hearMicrophone(level: number): void {
      micLvl = level;
    },
    /** Tells the main process how long a state took to its first picture. */
    tellWhenDrawn(state: PillState, sentAt: number): void {
      drawnFor = { state, sentAt };
      // One that was sent again may move nothing.
      wake();
    },
  };
}
