import { clean } from '../../models/cleaning/heard-clean';
import { createSecondHearing } from '../hearing/second-hearing';
import type { CallsCore } from './core';
import type { Ears } from './ears';

export interface HearAgainPorts
  extends Pick<
      CallsCore,
      'logger' | 'models' | 'callsLog' | 'send' | 'current' | 'shown' | 'callsFrom' | 'callsTarget' | 'isEarTaken'
    >,
    Pick<Ears, 'laneRecognize' | 'promptFor' | 'callsWhisperTier'> {
  canTranslate(): boolean;
}

/** Whoever speaks in the call comes first: with this much quiet nobody does. */
const QUIET_S = 2.5;

/** Puts a call's lines right by the best ear of this computer, while the live ones need neither it nor the translator. */
export function createHearAgain(ports: HearAgainPorts) {
  const { logger, models, callsFrom, callsTarget } = ports;

  function recognize(samples: Float32Array) {
    if (ports.callsWhisperTier() !== 'exact') return ports.laneRecognize(samples);
    const language = callsFrom() === 'auto' ? ports.shown()?.earSwitch() || 'auto' : callsFrom();
    return models.ear().recognize(samples, { tier: 'exact', language, prompt: ports.promptFor(language) });
  }

  return createSecondHearing({
    log: logger.info,
    free() {
      const capture = ports.current()?.capture;
      const isQuiet = !capture || (capture.idle() && capture.state().quietS >= QUIET_S);
      return isQuiet && !ports.isEarTaken() && models.translator().idle();
    },
    async recognize(samples) {
      const { text } = await recognize(samples);
      return { text: clean(text) };
    },
    async translate(text) {
      return callsTarget() && ports.canTranslate()
        ? models.translator().translate(text, callsFrom(), callsTarget())
        : null;
    },
    onFix(fix) {
      const marks = ports.callsLog().fix(fix.tag, fix.ids, fix);
      if (ports.shown()?.id !== fix.tag) return;
      const parts = fix.parts.map((part, index) => ({ ...part, id: fix.id + index / 100, mark: marks?.[index] ?? [] }));
      ports.send('calls-fix', { ids: fix.ids, parts });
    },
  });
}
