import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Desktop } from './desktop';
import { processesWith } from './processes';

const SECONDS = 15;
/** With a delay as call apps have it: the shorter it is, the smaller the pieces that the recorder gets. */
const PLAYER = 'pacat --playback --latency-msec=40 --device=speakers --format=s16le --rate=16000 --channels=1';
/** A fan, and somebody who reads aloud. */
const NOISE = `${PLAYER} --volume=17000 /dev/urandom`;
const SPEECH = `cat /usr/share/pocketsphinx/test/data/librivox/*.wav | ${PLAYER}`;

/** How much of one core the hearing of a call takes before anything is recognised, in percent. */
export async function measureCapture({ session, build }: Desktop): Promise<{ noise: number; speech: number }> {
  const { node, main } = await build();
  const program = path.dirname(main);
  const parts = ['dev/capture.js', 'hosts/model-host.js', 'bundled/silero_vad.onnx'];
  const mark = `MURVO_CAPTURE=${session.folder}`;
  const capture = session.start(
    'capture',
    node,
    parts.map((part) => path.join(program, part)),
    {
      environment: { MURVO_CAPTURE: session.folder },
    },
  );
  const used = () => processesWith(mark).reduce((sum, { processorTime }) => sum + processorTime, 0);
  async function during(sound: string): Promise<number> {
    const player = session.start('player', 'sh', ['-c', `exec timeout ${SECONDS + 10} sh -c '${sound}'`]);
    await pause(5000);
    const before = used();
    await pause(SECONDS * 1000);
    const percent = ((used() - before) / SECONDS) * 100;
    await player.ended;
    return percent;
  }
  const speech = await during(SPEECH);
  // Last, when the start of the processes is over.
  const noise = await during(NOISE);
  capture.child.kill();
  await capture.ended;
  return { noise, speech };
}
