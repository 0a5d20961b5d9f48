import { load, type SoundSteps } from '../../platform/sound-steps';
import { loadSilentSink } from './changes';
import { propertyOf } from './devices';
import { OUR_APP } from './route';
import { type Apart, createStandIn, type StandInPorts } from './stand-in';

/** What the call's app records: the person's own microphone, and replies said by a voice. */
export const SOURCE = 'murvo_mic_src';
/** What such a voice plays into. */
export const SINK = 'murvo_mic';

/** Our recorders listen to the person, whatever the call's app hears. */
const OUR_RECORDERS = ['Murvo', OUR_APP];

/** A microphone that the program can speak into. Between replies the call hears the person through it as before. */
export function createReplyMicrophone(ports: StandInPorts, apart?: Apart) {
  const source = apart?.name ?? SOURCE;
  const sink = apart ? apart.name.replace(/_src$/, '') : SINK;
  const ours = new RegExp(`(^|\\s)(sink_name|source_name|master|sink)=(${sink}|${source})\\b`);

  const standIn = createStandIn(
    { ...ports, log: (line) => ports.log(`calls mic: ${line}`) },
    {
      side: 'source',
      name: source,
      apart,
      *build(): SoundSteps<string> {
        const sinkProperties = 'sink_properties=device.description=Murvo-reply';
        const made = yield* loadSilentSink(`sink_name=${sink}`, sinkProperties);
        if (!made.ok) return `no sink of our own: ${made.error}`;
        const named = [`source_name=${source}`, 'source_properties=device.description=Murvo-Microphone'];
        const { ok, error } = yield* load('module-remap-source', `master=${sink}.monitor`, ...named);
        return ok ? '' : `no microphone of our own: ${error}`;
      },
      master: `${sink}.monitor`,
      isOurs: (module) => ours.test(module.arguments),
      loopback: (real) => [
        ...[`source="${real}"`, `sink=${sink}`, 'latency_msec=30', 'sink_dont_move=true', 'source_dont_move=true'],
        'sink_input_properties=media.name=Murvo-mic-through',
      ],
      loopName: 'Murvo-mic-through',
      needsLoopback: false,
      // A key that mutes the default microphone mutes ours, and one that was muted before has to come back with it.
      shares: () => ({ mute: true, volume: false }),
      rank(device) {
        const kind = propertyOf(device, 'media.class');
        if (kind === 'Audio/Source/Virtual') return 3;
        if (kind !== 'Audio/Source') return 4;
        if (propertyOf(device, 'device.api')) return 0;
        return propertyOf(device, 'node.virtual') === 'true' ? 2 : 1;
      },
      moves: ({ place, partOf, app }, real) => place === real && partOf !== real && !OUR_RECORDERS.includes(app),
      events: /on (source|server)/,
      newStream: /on (source|server)/,
      says: {
        none: 'no microphone to pass on',
        now: (device, was) => `the microphone is now ${device} (was ${was})`,
        goesOn: (was, device) => `the microphone ${was} went - ${device} goes on into Murvo's`,
        noOther: (was) => `the microphone ${was} went - no other one`,
        isBack: (device) => `the microphone ${device} is back - it goes into Murvo's again`,
        loopAgain: "the microphone's way into Murvo's went - made again",
        on: (real) => `on: the calls record ${source} - ${real} goes on into it, the reply over it`,
        off: (device) => `off: the calls record ${device || "the system's microphone"} again`,
      },
    },
  );

  return {
    /** Fails with a reason for the log. */
    async start(): Promise<{ real: string; source: string; sink: string }> {
      await standIn.start();
      return { real: standIn.real(), source, sink };
    },
    stop: standIn.stop,
    stopNow: standIn.stopNow,
    /** The person as they are, or at a part of their loudness: nothing is silence. Costs nothing while it stays the same. */
    passThrough: (asTheyAre: boolean, quiet = 0) =>
      standIn.setLevel(asTheyAre ? 1 : Math.min(1, Math.max(0, Number(quiet) || 0))),
    cleanup: standIn.cleanup,
    tidy: standIn.tidy,
    on: standIn.isOn,
    real: standIn.real,
    sink: () => sink,
    source: () => source,
  };
}
