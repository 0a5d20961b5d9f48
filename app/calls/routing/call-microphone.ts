import { nameOf, propertyOf, type SoundRecord } from './devices';
import { SOURCE } from './reply-microphone';

export interface CallMicrophoneFacts {
  /** The person's default microphone. */
  def?: string;
  /** What the reply microphone passes on, while it is on. */
  real?: string;
  /** The only one to look at; it may be what an output plays. */
  fixed?: string;
  /** Our own processes: the window records dictations under the name of its engine. */
  ownPids?: ReadonlySet<number>;
}

const isMurvos = (text: string) => /murvo/i.test(text);

/** The microphone that another program records now, from the server's lists; empty when none does. */
export function callMic(
  recordings: readonly SoundRecord[],
  sources: readonly SoundRecord[],
  { def = '', real = '', fixed = '', ownPids = new Set() }: CallMicrophoneFacts = {},
): string {
  const recorded = recordings.flatMap((stream) => {
    const app = propertyOf(stream, 'application.name');
    // Without a client it belongs to a module of the server.
    if (!`${stream.client ?? ''}` || !app) return [];
    if ([app, propertyOf(stream, 'media.name'), propertyOf(stream, 'application.process.binary')].some(isMurvos))
      return [];
    if (ownPids.has(Number(propertyOf(stream, 'application.process.id')))) return [];
    const source = nameOf(sources.find(({ index }) => Number(index) === Number(stream.source)));
    if (fixed) return source === fixed ? [source] : [];
    const microphone = source === SOURCE ? real : source;
    return microphone && microphone !== SOURCE && !microphone.endsWith('.monitor') ? [microphone] : [];
  });
  return recorded.includes(def) ? def : (recorded[0] ?? '');
}
