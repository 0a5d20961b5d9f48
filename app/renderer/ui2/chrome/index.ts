import { joinAnimations } from '../core/animations';
import { joinBoot } from './boot';
import { joinConfirm } from './confirm';
import { joinFrame } from './frame';
import { joinHotkey } from './hotkey';
import { joinPops } from './pops';
import { joinSheets } from './sheets';
import { joinToast } from './toast';

export const CHROME = [
  joinFrame,
  joinPops,
  joinSheets,
  joinToast,
  joinConfirm,
  joinHotkey,
  joinAnimations,
  joinBoot,
] as const;
