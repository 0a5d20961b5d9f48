import { quietly } from '../../core/background';
import { RATE } from '../../shared/sound';
import { baseOf, cloudInLetters, cloudSameLang } from '../hearing/letters';
import type { PieceLine } from '../hearing/sentences';
import { createVoter, type Voter } from '../hearing/voting';
import { joinSamples } from '../samples';
import type { CallsCore } from './core';
import type { CallParts } from './parts';
import type { CallLanguage, CallRun } from './run';

export interface CallLanguagePorts
  extends Pick<CallsCore, 'logger' | 'settings' | 'models' | 'callsFrom' | 'callsTarget' | 'pushState' | 'renewPill'>,
    Pick<CallParts, 'cloud' | 'replies'> {
  run(): CallRun;
}

/** Heard before the call's language was known. */
interface KeptLine extends Pick<PieceLine<unknown>, 'id' | 'at' | 'end' | 'text' | 'lang' | 'sound'> {
  /** How often it had been heard by then. A newer hearing stands. */
  hearing: number;
}

const MOST_KEPT = 10;
/** In its own letters to this share a line was heard in the right language. */
const RIGHT_LETTERS = 0.6;
const CONTEXT_LINES = 3;

/** A longer stretch is named rightly much more often than a phrase: with so much sound several lines go out as one. */
const STRETCH_EVERY_S = 8;
const MOST_STRETCH_S = 26;
const STRETCHES = 2;
const STRETCHES_AGAIN = 1;

/** So many pieces in other letters, and the call has gone on in another language. */
const MOST_OFF = 3;
const LEAST_OFF_S = 1.5;
const OFF_LETTERS = 0.3;

/** Finds the language of one call that the service hears, and puts right what was heard before it was known. */
export function createCallLanguage(ports: CallLanguagePorts): CallLanguage {
  const { logger, settings, run, callsFrom, callsTarget } = ports;
  let voter: Voter | null = callsFrom() === 'auto' ? newVoter() : null;
  let settled = '';
  let off = 0;
  /** The newest last. */
  const kept = new Map<number, KeptLine>();
  const hearings = new Map<number, number>();
  let nextStretch = STRETCH_EVERY_S;
  let stretchesLeft = STRETCHES;
  let isStretchOut = false;

  function newVoter(): Voter {
    const { favoriteLanguages, langPairUses, sourceLanguage, callsFromLast } = settings.current();
    const pairs = Object.keys(langPairUses).flatMap((pair) => pair.split('>'));
    return createVoter({
      target: callsTarget(),
      known: [...favoriteLanguages, ...pairs, sourceLanguage],
      last: callsFromLast,
      inLetters: cloudInLetters,
      log: logger.info,
    });
  }

  const hearingsOf = (id: number) => hearings.get(id) ?? 0;
  const isRight = (lang: string, text: string) =>
    baseOf(lang) === settled && cloudInLetters(settled, text) >= RIGHT_LETTERS;

  function keep({ id, at, end, text, lang, sound }: PieceLine<unknown>): void {
    if (!run().isOn() || callsFrom() !== 'auto' || settled || !voter || !text || sound.length === 0) return;
    kept.delete(id);
    kept.set(id, { id, at, end, text, lang, sound, hearing: hearingsOf(id) });
    const [oldest] = kept.keys();
    if (kept.size > MOST_KEPT && oldest !== undefined) kept.delete(oldest);
  }

  async function hearStretch(): Promise<void> {
    if (isStretchOut || stretchesLeft === 0) return;
    const lines = [...kept.values()]
      .filter(({ text, lang }) => !cloudSameLang(text, lang, callsTarget()))
      .sort((one, other) => one.at - other.at);
    const total = lines.reduce((sum, { sound }) => sum + sound.length, 0) / RATE;
    if (lines.length < 2 || total < nextStretch) return;
    isStretchOut = true;
    stretchesLeft -= 1;
    nextStretch = total + STRETCH_EVERY_S;

    let room = MOST_STRETCH_S * RATE;
    const tooOld = lines.findLastIndex(({ sound }) => {
      room -= sound.length;
      return room < 0;
    });
    const newest = lines.slice(tooOld + 1);
    const sound = joinSamples(newest.map((line) => line.sound));
    try {
      const { text, lang } = await ports.cloud.client().piece(sound, 'auto', callsTarget(), []);
      if (!run().isOn() || settled || !voter) return;
      const seconds = sound.length / RATE;
      const vote = voter.vote({ lang, text, seconds, long: true });
      const told = `${seconds.toFixed(0)} s of the call (${newest.length} lines) heard as one - «${lang || '?'}»`;
      logger.info(`calls: ${told}${vote.settled ? '' : ', not settled yet'}`);
      if (vote.settled) await settle(vote.settled);
    } catch {
      // Its lines have voted all the same.
    } finally {
      isStretchOut = false;
    }
  }

  /** `by`: the line that has settled it, and was heard rightly with that. */
  async function settle(language: string, by?: number): Promise<void> {
    if (settled || !language) return;
    settled = language;
    off = 0;
    logger.info(`calls: the call is in «${settled}» - every piece is heard as that from now on`);
    quietly(() => {
      if (settings.current().callsFromLast !== language) settings.saveSettings({ callsFromLast: language });
    });
    if (ports.replies.callsReplyOn()) quietly(() => ports.models.voice().warm(language));
    ports.pushState();
    ports.renewPill();
    run().cloud.forget();
    await putRight(language, by);
  }

  async function putRight(language: string, by: number | undefined): Promise<void> {
    const to = callsTarget();
    const lines = [...kept.values()].filter(({ id }) => id !== by).sort((one, other) => one.at - other.at);
    kept.clear();
    const context: string[] = [];
    let count = 0;
    for (const { id, at, end, text, lang, sound, hearing } of lines) {
      const isWanted = () => run().isOn() && hearingsOf(id) === hearing;
      if (!run().isOn() || !ports.cloud.cloudActive()) break;
      if (isRight(lang, text)) {
        context.push(text);
        continue;
      }
      if (!isWanted()) continue;
      const options = { from: language, to, context: context.slice(-CONTEXT_LINES) };
      const heard = await run()
        .cloud.hear(sound, options)
        .catch(() => null);
      if (!heard?.text || !isWanted()) continue;
      context.push(heard.text);
      count += 1;
      const { translation, ms = 0 } = heard;
      run().results.set(id, { text: heard.text, lang: heard.lang, translation, ms, fixed: true });
      run().lineOut({ id, at, end, text: heard.text, draft: false, ms });
    }
    if (count > 0) logger.info(`calls: the call's first ${count} line(s) heard again in «${language}» and put right`);
  }

  function followLetters(text: string, seconds: number): void {
    if (seconds < LEAST_OFF_S) return;
    off = cloudInLetters(settled, text) < OFF_LETTERS ? off + 1 : 0;
    if (off < MOST_OFF) return;
    logger.info(`calls: the call is no longer in «${settled}» - its language is settled again`);
    settled = '';
    off = 0;
    voter = newVoter();
    kept.clear();
    nextStretch = STRETCH_EVERY_S;
    stretchesLeft = STRETCHES_AGAIN;
    ports.pushState();
  }

  return {
    settled: () => settled,
    toName: () => (callsFrom() === 'auto' ? settled || 'auto' : callsFrom()),

    hears(id, apart) {
      hearings.set(id, hearingsOf(id) + 1);
      const before = apart === undefined ? undefined : kept.get(apart);
      if (before) before.hearing = hearingsOf(before.id);
    },

    answered({ text, lang }, seconds, id) {
      if (callsFrom() !== 'auto' || !text) return 'stands';
      if (settled) return isRight(lang, text) ? 'stands' : 'again';
      if (!voter) return 'stands';
      const vote = voter.vote({ id, lang, text, seconds });
      if (vote.settled) quietly(() => settle(vote.settled, id));
      return 'guessed';
    },

    heard(line, seconds) {
      keep(line);
      if (callsFrom() !== 'auto' || !line.text) return;
      if (settled) followLetters(line.text, seconds);
      else if (voter) quietly(hearStretch);
    },

    mayVoice({ id, lang, guessed }) {
      if (settled) return !guessed || [settled, callsTarget()].includes(baseOf(lang));
      if (callsFrom() !== 'auto' || !voter || voter.mayVoice(lang, id)) return true;
      if (process.env.MURVO_CALLS_TRACE === '1') {
        const why = "the call's language is not settled yet";
        logger.info(`calls trace: line ${id} («${lang}») is shown, not read aloud - ${why}`);
      }
      return false;
    },

    end: () => kept.clear(),

    chosen() {
      if (callsFrom() !== 'auto') voter = null;
      else if (!settled) voter ??= newVoter();
    },
  };
}
