import { askDefault, askList, type SoundSteps, sure } from '../../platform/sound-steps';

/** Outputs are sinks and microphones sources. */
export type Side = 'sink' | 'source';

/** A device, or the stream of an app that plays or records, as the sound server lists it. */
export type SoundRecord = Readonly<Record<string, unknown>>;

export interface SoundStream {
  index: string;
  /** The device that it plays into, or records. */
  place: string;
  /** The device that it is a part of, when it is not an app's: an equalizer plays on into a real output. */
  partOf: string;
  /** Of a module of the server. */
  module: number;
  app: string;
  record: SoundRecord;
}

const STREAMS = { sink: 'sink-inputs', source: 'source-outputs' } as const;

export const nameOf = (device: SoundRecord | undefined) => (typeof device?.name === 'string' ? device.name : '');
export const isListed = (devices: readonly SoundRecord[], name: string) =>
  devices.some((device) => nameOf(device) === name);
export const isMurvos = (name: string) => name.startsWith('murvo_');
/** Not a way to hear what an output plays. */
export const isReal = (name: string) => name !== '' && !isMurvos(name) && !name.endsWith('.monitor');

export function propertyOf({ properties }: SoundRecord, name: string): string {
  const value = (properties as SoundRecord | undefined)?.[name];
  return typeof value === 'string' ? value : '';
}

function isPartOf(stream: SoundRecord, device: SoundRecord): boolean {
  if (typeof stream.owner_module === 'string' && Number(stream.owner_module) === device.owner_module) return true;
  const group = propertyOf(stream, 'node.link-group');
  return group !== '' && group === propertyOf(device, 'node.link-group');
}

/** What plays or records now, and where. */
export function* askStreams(side: Side): SoundSteps<SoundStream[] | null> {
  const devices = yield* sure(() => askList(`${side}s`));
  const streams = devices && (yield* sure(() => askList(STREAMS[side])));
  if (!streams) return null;
  return streams.map((record) => ({
    index: `${record.index}`,
    place: nameOf(devices.find(({ index }) => index === record[side])),
    partOf: nameOf(devices.find((device) => isPartOf(record, device))),
    module: Number(record.owner_module ?? -1),
    app: propertyOf(record, 'application.name'),
    record,
  }));
}

/**
 * The default, while our own device is there: without an answer that is taken to be it. Null: the server has begun anew,
 * and its default is whatever was left.
 */
export function* askChosen(side: Side, own: string): SoundSteps<string | null> {
  const chosen = yield* sure(() => askDefault(side));
  const devices = yield* sure(() => askList(`short ${side}s`));
  return !devices || isListed(devices, own) ? (chosen ?? own) : null;
}
