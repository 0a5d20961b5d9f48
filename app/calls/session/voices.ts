import type { Detector } from '../hearing/judge';
import { createHeadphones } from '../routing/headphones';
import type { CallsCore } from './core';
import { createDubbing } from './dubbing';
import { createOwnLines } from './own-lines';
import { createOwnVoice } from './own-voice';
import type { CallParts } from './parts';
import { createReplies } from './replies';

export interface VoicesPorts extends CallsCore, Pick<CallParts, 'cloud'> {
  createDetector(): Detector | null;
}

/** All that is said in a call beside the other side's own words. */
export function createVoices(ports: VoicesPorts): Pick<CallParts, 'dubbing' | 'replies' | 'ownVoice'> {
  const dubbing = createDubbing(ports);
  const onHeadphones = createHeadphones({ sound: ports.sound, output: dubbing.realOutput });
  const ownLines = createOwnLines(ports.callsLog);
  const replies = createReplies({ ...ports, dubbing, ownLines, onHeadphones });
  const ownVoice = createOwnVoice({ ...ports, dubbing, replies, ownLines, onHeadphones });
  return { dubbing, replies, ownVoice };
}
