import { joinEngineEvents } from './engine-events';
import { joinIcons } from './icons';
import { joinRouting } from './routing';
import { joinTexts } from './texts';

export const CORE = [joinTexts, joinIcons, joinRouting, joinEngineEvents] as const;
