import { joinAnimations } from '../core/animations';
import { joinAccount } from './account';
import { joinBand } from './band';
import { joinBell } from './bell';
import { joinBoot } from './boot';
import { joinConfirm } from './confirm';
import { joinFrame } from './frame';
import { joinGrantDot } from './grant-dot';
import { joinHotkey } from './hotkey';
import { joinPastePick } from './paste-pick';
import { joinPops } from './pops';
import { joinSheets } from './sheets';
import { joinTips } from './tips';
import { joinToast } from './toast';
import { joinUpdate } from './update';
import { joinVoiceSheet } from './voice-sheet';

export const CHROME = [
  joinFrame,
  joinPops,
  joinSheets,
  joinToast,
  joinTips,
  joinConfirm,
  joinHotkey,
  joinGrantDot,
  joinAccount,
  joinUpdate,
  joinBell,
  joinBand,
  joinPastePick,
  joinVoiceSheet,
  joinAnimations,
  joinBoot,
] as const;
