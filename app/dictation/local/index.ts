/*
 * Puts the parts of local dictation together and ties them to the page's channels. A
 * 'dictate-local' request claims the live take with its serial, or reads the samples sent along,
 * and hands both to the dictation handler with a way to get the recording. That recording may
 * arrive later on 'local-audio' and is matched by the same serial. Model tier, language and prompt
 * words are read from the settings when a recogniser is made.
 */
import type { Logger } from '../../core/logger';
import type { Ear } from '../../models';
import type { AccountCall } from '../../service/account-call';
import type { ApiClient } from '../../service/api-client';
import type { OneWayHandlers, RequestHandlers } from '../../shared/channels';
import { dictationTier } from '../../shared/models';
import type { Settings } from '../../shared/settings';
import type { AgentHandoff } from '../agent-handoff';
import { type DictateOptions, readChoices } from '../choices';
import type { Spoken } from '../live-takes';
import type { Recording } from '../recording';
import { createDictateHere, type DictateHerePorts } from './dictate';
import { createEditor } from './editor';
import { createLateRecordings } from './late-recordings';
import type { Recognize } from './local-take';
import { createLocalTakes, samplesOf } from './local-takes';
import { createReports, type ReportsPorts } from './reports';
import type { LocalWordsKeeper } from './words';

/**
 * The omitted ports are the ones built here: recogniser, editor and reports. The handoff is
 * widened, because the prompt and the request handler need more of it than the dictation does.
 */
export interface LocalDictationPorts
  extends Omit<DictateHerePorts, 'recognizer' | 'write' | 'reports' | 'report' | 'handoff'>,
    Pick<ReportsPorts, 'rememberHistoryApp' | 'rememberHistoryFacts'> {
  logger: Logger;
  userData: string;
  settings(): Settings;
  session: { token(): string | null; owner(): string | null };
  accountCall: AccountCall;
  apiClient: Pick<ApiClient, 'rewrite' | 'localCharge'>;
  /** Made on its first use. */
  ear(): Pick<Ear, 'recognize' | 'status' | 'warm'>;
  words: LocalWordsKeeper;
  handoff: DictateHerePorts['handoff'] & Pick<AgentHandoff, 'agentsEnabled' | 'claimDictatedApp'>;
  recordingEnded: Recording['recordingEnded'];
}

/**
 * Only the first 60 terms go into the prompt, so their order in the list decides which ones the
 * model gets.
 */
const PROMPT_TERMS = 60;
/**
 * How long a dictation waits for a recording that follows on its own channel.
 */
const RECORDING_WAIT_MS = 4000;

/** Dictations that this computer hears, from the samples of the page to the text and its report. */
export function createLocalDictation(ports: LocalDictationPorts) {
  const { settings, words, handoff } = ports;
  const { refreshAccount } = ports.account;

  /** The person's own words, which the model could not know. */
  function prompt(): string {
    const terms = words.current().terms.slice(0, PROMPT_TERMS);
    if (!handoff.agentsEnabled()) return terms.join(', ');
    // The call name goes first, so that the model can recognise it, and is removed from the
    // person's terms to avoid a duplicate: ['murvo', 'sprint'] becomes 'Murvo, sprint'.
    return ['Murvo', ...terms.filter((term) => term.toLowerCase() !== 'murvo')].join(', ');
  }

  /** For one take: with the model, the language and the words of this moment. */
  function recognizer(sourceLanguage?: string): Recognize {
    // An empty language falls through like a missing one, first to the setting and then to 'auto'.
    const language = sourceLanguage || settings().sourceLanguage || 'auto';
    // Fixed here, outside the returned function, so all pieces of a take are heard with the same
    // model, language and words even if the settings change meanwhile.
    const options = { tier: dictationTier(settings()), language, prompt: prompt() };
    return (samples) => ports.ear().recognize(samples, options);
  }

  // Looks at the chosen tier only; another installed model does not count. Asking also makes the
  // ear if it was not there yet.
  const canHear = () => ports.ear().status().models[dictationTier(settings())].installed;
  /** Whether dictations are heard here: chosen, and the model is there. */
  const listens = () => settings().listenOn === 'local' && canHear();

  const takes = createLocalTakes({ logger: ports.logger, recognizer });
  const recordings = createLateRecordings();
  const reports = createReports({ ...ports, refreshAccount });

  /** What waits is reported also when the service hears by now. */
  async function report(): Promise<void> {
    // The queue is flushed whatever the setting, while the words are fetched only when this
    // computer does the hearing.
    await Promise.all([reports.flush(), settings().listenOn === 'local' && words.refresh()]);
  }

  const handleDictateLocal = createDictateHere({
    ...ports,
    recognizer,
    reports,
    report,
    write: createEditor({ ...ports, reachable: ports.account.reachable, withWords: words.write }),
  });

  const requests: Pick<RequestHandlers, 'dictate-local'> = {
    'dictate-local': ({ pcm, audio, localSerial, audioLater, ...choices }) => {
      const take = ports.recordingEnded(localSerial ?? undefined);
      // A claimed take brings its own samples, and pcm is read only when there is none.
      const live = takes.claim(localSerial);
      const recording = async () => (audio instanceof Uint8Array ? audio : null);
      const sound = {
        live,
        samples: live?.samples() ?? samplesOf(pcm),
        recording: audioLater === true ? () => recordings.wait(localSerial, RECORDING_WAIT_MS) : recording,
      };
      // The app is claimed now, as the request comes in, but awaited only if the words turn out to
      // be for an agent.
      return handleDictateLocal(sound, { ...readChoices(choices), take, madeIn: handoff.claimDictatedApp() });
    },
  };
  const oneWays: Pick<OneWayHandlers, 'local-audio'> = {
    'local-audio': ({ serial, audio }) => recordings.arrived(serial, audio instanceof Uint8Array ? audio : null),
  };

  return {
    requests: { ...requests, ...takes.requests },
    oneWays: { ...oneWays, ...takes.oneWays },
    canHear,
    report,
    /** Loads the model ahead of its use. */
    warm(): void {
      // Does nothing unless local hearing is chosen and the model is installed.
      if (listens()) ports.ear().warm(dictationTier(settings()));
    },
    /** Samples of an earlier time. */
    hearKept: (samples: Uint8Array, options: DictateOptions) =>
      handleDictateLocal({ live: null, samples: samplesOf(samples), recording: async () => null }, options),
    // Adds the privacy setting as it is at the moment of the claim; an unknown take stays null.
    claimSpoken(serial: unknown): Spoken | null {
      const spoken = takes.claimSpoken(serial);
      return spoken && { ...spoken, private: settings().privateByDefault };
    },
  };
}
