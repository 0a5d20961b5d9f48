/**
 * Hears what the computer plays, as a call does, in a process of its own. Gets the process and the model of the detector;
 * without them loudness decides. Writes a line for each finished piece: its length.
 */
import { createSoundServer } from '../../platform/sound-server';
import { RATE } from '../../shared/sound';
import { createCapture } from './capture';
import { createDetectors } from './detector';

const [script, model] = process.argv.slice(2);
const log = console.log;
const detector = script && model ? createDetectors({ script, model, log }).create() : null;
const capture = createCapture({
  sound: createSoundServer(),
  detector,
  recognize: async (samples) => ({ text: `${(samples.length / RATE).toFixed(1)} s` }),
  log,
});
capture.onLine(({ draft, text }) => {
  if (!draft) log(`heard ${text}`);
});
capture.start();
