import type { DictateReply } from '../../shared/dictation';
import type { DictateOptions } from '../choices';
import type { Recognize } from './local-take';

/** What the page hands over when this computer is to hear a dictation. */
export interface LocalSound {
  /** The samples, when they were not streamed into a take. */
  pcm: unknown;
  audio: unknown;
  localSerial: unknown;
  /** The recording follows on its own channel. */
  audioLater: boolean;
}

/** This computer's own recogniser, for dictations. */
export interface LocalEar {
  /** For one take: with the model, language and words of this moment. */
  recognizer(sourceLanguage: string): Recognize;
  handleDictateLocal(sound: LocalSound, options: DictateOptions): Promise<DictateReply>;
  /** Null: the page could not read it. */
  localAudioArrived(serial: unknown, audio: Uint8Array | null): void;
  /** Loads the model ahead of its use, when dictations are heard here and it is installed. */
  warm(): unknown;
  /** Tells the service of the dictations that were written here, and fetches the person's words. */
  report(): unknown;
}
