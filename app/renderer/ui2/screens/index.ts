import { joinCalls } from './calls';
import { joinJournal } from './journal';
import { joinNotes } from './notes';
import { joinSettings } from './settings';
import { joinStats } from './stats';
import { joinSupport } from './support';
import { joinVoice } from './voice';
import { joinVoiceMessages } from './voicemsg';
import { joinWords } from './words';

/** The modules of the other screens, in the order they join. */
export const SCREENS = [
  joinJournal,
  joinStats,
  joinNotes,
  joinSettings,
  joinWords,
  joinCalls,
  joinVoice,
  joinSupport,
  joinVoiceMessages,
] as const;
