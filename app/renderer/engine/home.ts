import type { DictateReply, DictationResult } from '../../shared/dictation';
import type { TextKey } from '../../texts';
import { createAnnouncer } from '../kit/announcer';
import type { PutText } from '../kit/caret';
import { reasonOf } from '../kit/reason';
import type { Journal } from '../records/journal';

export type HomeState = 'idle' | 'listening' | 'processing' | 'result';

/** Where a take's text goes when a voice panel asked for it: the typing field or the voice message being composed. */
export type VoiceTarget = 'field' | 'compose';

export interface ResultRecord {
  /** Tells this result from every other: an answer that comes late belongs to one number. */
  readonly number: number;
  /** The journal's id; empty for typed text, and for what this computer wrote and the service has yet to hear of. */
  id: string;
  /** It was typed, not said. */
  readonly typed?: true;
  raw: string;
  styled: string;
  /** As the journal got it, whatever was made of it since. */
  readonly stored: string;
  corrected: string;
  language: string;
  from: string;
  to: string;
}

/**
 * Where an answer finds its take. "current": the window shows it. "covered": a newer one is under way, so the text is kept
 * and the stage stays as it is. "outdated": a newer text is there already.
 */
export type Standing = 'current' | 'covered' | 'outdated';

/** What the answer needs to know of the take it belongs to. */
export interface AnsweredTake {
  voice: VoiceTarget | null;
  startedInWindow: boolean;
  putText: PutText | null;
  standing: Standing;
}

export interface HomePorts {
  journal: Pick<Journal, 'loadOnce' | 'loadHistory' | 'historyItems'>;
  setHomeState(next: HomeState): void;
  renderResult(): void;
  showNotice(text: string, isError?: boolean): void;
  text(key: TextKey): string;
  spokenLanguage(): string;
  pairLabels(): { from: string; to: string };
  isInSight(): boolean;
}

export type Home = ReturnType<typeof createHome>;

const SPONTANEOUS: AnsweredTake = { voice: null, startedInWindow: false, putText: null, standing: 'current' };

/** The stage of a dictation, and the record behind the result. */
export function createHome({ journal, ...ports }: HomePorts) {
  let homeState: HomeState = 'idle';
  let resultData: ResultRecord | null = null;
  let lastResult = '';
  let results = 0;
  const voiceText = createAnnouncer<[text: string | null, target: VoiceTarget]>('voice text');
  const lastChanged = createAnnouncer<[text: string]>('last result');

  function setLastResult(text: string) {
    lastResult = text;
    lastChanged.tell(text);
  }

  function takeNewest() {
    const [newest] = journal.historyItems();
    const text = [newest?.final_text, newest?.raw_text].find((one) => one?.trim());
    if (text) setLastResult(text);
  }

  function setResult(data: Omit<ResultRecord, 'number' | 'stored'>) {
    resultData = { ...data, number: ++results, stored: data.styled };
    setLastResult(data.styled);
  }

  /** A new text for the same result. Gives whether that result still stands: a newer one keeps its own. */
  function changeResult(number: number, changes: Partial<Pick<ResultRecord, 'styled' | 'corrected' | 'to'>>): boolean {
    if (resultData?.number !== number) return false;
    resultData = { ...resultData, ...changes };
    setLastResult(resultData.styled);
    return true;
  }

  function show(result: DictationResult, text: string, { startedInWindow, standing }: AnsweredTake, isPut: boolean) {
    setResult({
      id: result.id ?? '',
      raw: result.raw_text ?? '',
      styled: text,
      corrected: result.corrected_text ?? '',
      language: result.language || ports.spokenLanguage() || 'auto',
      ...ports.pairLabels(),
    });
    if (standing !== 'current') return;
    ports.setHomeState(!isPut && (startedInWindow || ports.isInSight()) ? 'result' : 'idle');
  }

  /** What there is to say about an answer, or nothing. */
  function complaint(answer: DictateReply): string {
    if (!answer.ok) return reasonOf(answer, ports.text('genericError'));
    if (answer.result.addressed) return '';
    if (!answer.result.final_text?.trim()) return ports.text('nothingHeard');
    return answer.result.degraded ? ports.text('dictationDegraded') : '';
  }

  return {
    homeState: () => homeState,
    resultData: () => resultData,
    lastResult: () => lastResult,
    setResult,
    changeResult,
    onLastResult: lastChanged.hear,
    /** The text of a take made for a voice panel; none when nothing came of it. */
    onVoiceText: voiceText.hear,

    setHomeState(next: HomeState) {
      homeState = next;
      if (next === 'result') ports.renderResult();
    },

    /** The one place where a dictation's answer lands. Gives whether its text is now the newest. */
    handleDictationResult(answer: DictateReply, take: AnsweredTake = SPONTANEOUS): boolean {
      const complaining = complaint(answer);
      if (complaining) ports.showNotice(complaining, true);
      // The agent's own card shows a request that was meant for it.
      const text = answer.ok && !answer.result.addressed ? (answer.result.final_text ?? '') : '';
      const hasText = text.trim() !== '';
      if (take.voice) voiceText.tell(hasText ? text : null, take.voice);
      const isPut = hasText && take.putText?.(text) === true;
      if (take.standing === 'outdated') return false;
      if (answer.ok && hasText && !take.voice) show(answer.result, text, take, isPut);
      else if (take.standing === 'current') ports.setHomeState('idle');
      return hasText;
    },

    /** What was dictated before this page. */
    async restoreLastResult() {
      await journal.loadOnce();
      if (!lastResult) takeNewest();
    },
    /** What had waited for a connection was sent, and stands in the journal now. */
    async recovered() {
      const before = results;
      const { ok } = await journal.loadHistory();
      if (ok && results === before) takeNewest();
    },
    voiceEnded: (target: VoiceTarget) => voiceText.tell(null, target),
  };
}
