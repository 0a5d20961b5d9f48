import { joinJournal } from './journal';

/** The modules of the other screens, in the order they join. */
export const SCREENS = [joinJournal] as const;
