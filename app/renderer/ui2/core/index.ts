import { joinAccountChange } from './account-change';
import { joinApps } from './apps';
import { joinBasics } from './basics';
import { joinBlank } from './blank';
import { joinClock } from './clock';
import { joinDaily } from './daily';
import { joinEngineEvents } from './engine-events';
import { joinIcons } from './icons';
import { joinKeys } from './keys';
import { joinLanguages } from './languages';
import { joinRouting } from './routing';
import { joinTexts } from './texts';

export const CORE = [
  joinAccountChange,
  joinBasics,
  joinTexts,
  joinKeys,
  joinIcons,
  joinBlank,
  joinLanguages,
  joinClock,
  joinRouting,
  joinEngineEvents,
  joinApps,
  joinDaily,
] as const;
