import type { ListenTake } from '../agents';
import type { DictateParams } from '../service/dictation-form';
import type { Settings } from '../shared/settings';
import type { Take } from './take';

/** How a recording is to be written, as far as the page or the disk say. The settings know the rest. */
export interface Choices {
  tone?: string;
  audience?: string;
  /** Empty is a choice too: none. */
  role?: string;
  sourceLanguage?: string;
  outputLanguage?: string;
  private: boolean;
  /** The text stays in the window. */
  keepInApp: boolean;
  /** Made for the voice panel. */
  voice: boolean;
  /** The agents know the request by it, also when it comes a second time. */
  clientTurnId?: string;
}

/** A recording on its way to the text. */
export interface DictateOptions extends Choices {
  take: Take;
  /** Its copy on disk, when it comes from there. */
  keptId?: string;
  liveSerial?: unknown;
  /** The agent that the recording is for. */
  agentListen?: ListenTake | null;
  /** What had the keyboard when it ended. */
  madeIn?: Promise<string> | null;
}

const TEXTS = ['tone', 'audience', 'role', 'sourceLanguage', 'outputLanguage', 'clientTurnId'] as const;

export function readChoices(given: { readonly [Name in keyof Choices]?: unknown }): Choices {
  const choices: Choices = {
    private: given.private === true,
    keepInApp: given.keepInApp === true,
    voice: given.voice === true,
  };
  for (const name of TEXTS) {
    const value = given[name];
    if (typeof value === 'string') choices[name] = value;
  }
  return choices;
}

export function paramsFor(choices: Choices, settings: Settings): Required<Omit<DictateParams, 'agent'>> {
  return {
    isPrivate: choices.private,
    tone: settings.verbatim === true ? 'verbatim' : choices.tone || settings.defaultTone,
    audience: choices.audience || settings.defaultAudience,
    role: choices.role ?? settings.defaultRole,
    sourceLanguage: choices.sourceLanguage || settings.sourceLanguage || 'auto',
    outputLanguage: choices.outputLanguage || settings.defaultOutputLanguage,
  };
}
