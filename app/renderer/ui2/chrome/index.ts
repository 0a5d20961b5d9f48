import { joinFrame } from './frame';
import { joinToast } from './toast';

export const CHROME = [joinFrame, joinToast] as const;
