import type { SoundSteps } from '../../platform/sound-steps';
import { loadSilentSink } from './changes';
import { propertyOf } from './devices';
import { type Apart, createStandIn, type StandInPorts } from './stand-in';

/** What the apps play into while a call is read aloud. */
export const SINK = 'murvo_call';
/** The client name of our own voices. They play straight into a device, and stay there. */
export const OUR_APP = 'Murvo voice';

/**
 * A way of its own for the computer's sound. A translation that is read aloud must not be heard and translated again, so
 * the apps play into an output that is heard, which goes on to the real one; the voice goes there directly.
 */
export function createRoute(ports: StandInPorts, apart?: Apart) {
  const sink = apart?.name ?? SINK;
  const monitor = `${sink}.monitor`;
  const ours = new RegExp(`(^|\\s)(sink_name|source|master)=${sink}\\b`);

  const standIn = createStandIn(
    { ...ports, log: (line) => ports.log(`calls route: ${line}`) },
    {
      side: 'sink',
      name: sink,
      apart,
      *build(): SoundSteps<string> {
        // How loud the person has it, is for what it goes on to: here it is heard and translated.
        const properties = 'sink_properties="device.description=Murvo monitor.channel-volumes=false"';
        const { ok, error } = yield* loadSilentSink(`sink_name=${sink}`, properties);
        return ok ? '' : `no sink of our own: ${error}`;
      },
      master: sink,
      isOurs: (module) => ours.test(module.arguments),
      // Fixed at both ends: a real output that goes must not leave it playing into where its sound comes from.
      loopback: (real) => [
        ...[`source=${monitor}`, `sink="${real}"`, 'latency_msec=40', 'source_dont_move=true', 'sink_dont_move=true'],
        'sink_input_properties=media.name=Murvo-call',
      ],
      loopName: 'Murvo-call',
      needsLoopback: true,
      // PulseAudio leads the sound on as loud as ours is: in common, it would be turned down twice.
      shares: (isPipeWire) => ({ mute: isPipeWire, volume: isPipeWire }),
      rank(device) {
        if (propertyOf(device, 'device.api')) return 0;
        return propertyOf(device, 'node.virtual') === 'true' ? 2 : 1;
      },
      moves: ({ app, partOf }) => app !== OUR_APP && !partOf,
      // A loopback of PulseAudio's changes every second, which means nothing.
      events: /on (sink|server|module) |'(new|remove)' on sink-input/,
      newStream: /'new' on sink-input/,
      says: {
        none: 'no output to play to',
        now: (device, was) => `the output is now ${device} (was ${was})`,
        goesOn: (was, device) => `the output ${was} went - the call's sound goes on to ${device}`,
        noOther: (was) => `the output ${was} went - no other to play to`,
        isBack: (device) => `the output ${device} is back - the call's sound goes there again`,
        loopAgain: 'the loopback went - made again',
        on: (real) => `on: the apps play into ${sink}, heard there, and on to ${real}`,
        off: (device) => `off: everything plays to ${device || "the system's output"} again`,
      },
    },
  );

  return {
    /** Fails with a reason for the log. */
    async start(): Promise<{ monitor: string; real: string }> {
      await standIn.start();
      return { monitor, real: standIn.real() };
    },
    stop: standIn.stop,
    stopNow: standIn.stopNow,
    /** How loud the call's own sound is, from 0.01 to 1. Any way to say nothing means 1. */
    duck: (loudness: number) =>
      standIn.setLevel(Math.min(1, Math.max(0.01, Math.round((Number(loudness) || 1) * 100) / 100)), 4),
    cleanup: standIn.cleanup,
    tidy: standIn.tidy,
    on: standIn.isOn,
    real: standIn.real,
    /** How loud a voice has to be that plays past the call, next to the call itself: the person may have turned that down. */
    voiceLevel: standIn.beside,
    /** What the call is heard from meanwhile. */
    monitor: () => monitor,
  };
}
