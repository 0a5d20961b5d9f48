import { joinJournal } from './journal';
import { joinNotes } from './notes';
import { joinSettings } from './settings';
import { joinStats } from './stats';

/** The modules of the other screens, in the order they join. */
export const SCREENS = [joinJournal, joinStats, joinNotes, joinSettings] as const;
