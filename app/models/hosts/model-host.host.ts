/*
 * The program that runs in the process of a model host. Each `load` question puts a model on the
 * shelf and answers with what `hold` gives for it; later questions carry that handle and reach the
 * model through `use`, until `release`. The names of the questions have to match those that
 * `createModelHost` sends.
 */
import { answerQuestions } from '../../core/helper-answers';
import { type PhonemesQuestion, phonemesOf } from '../voices/phonemes';
import { llamaDevices, loadLlama } from './llama';
import { endWithParent } from './parent';
import { yieldToOthers } from './priority';
import { createShelf } from './shelf';
import { loadDetector, loadRecognizer, loadVoice } from './speech';
import { loadWhisper } from './whisper';

/** Holds the models of one kind: their libraries can take minutes, hang, or end the process that they run in. */

const [name = '', priority] = process.argv.slice(2);
endWithParent();
// The parent passes `low` unless somebody waits for the answers.
if (priority === 'low') yieldToOthers();

const { hold, use, release } = createShelf();

answerQuestions(`murvo-${name}`, {
  'whisper.load': async (question) => hold(await loadWhisper(question)),
  'whisper.transcribe': use,
  'llama.devices': llamaDevices,
  'llama.load': async (question) => hold(await loadLlama(question)),
  'llama.completion': use,
  'speech.load': async (question) => hold(await loadRecognizer(question)),
  'speech.recognize': use,
  'speech.voice': async (question) => {
    const voice = await loadVoice(question);
    // The parent reads the rate from the answer to the load, next to the handle.
    return { ...hold(voice), sampleRate: voice.sampleRate };
  },
  'speech.speak': use,
  'speech.phonemes': ({ question }) => phonemesOf(question as PhonemesQuestion),
  'speech.detector': (question) => hold(loadDetector(question)),
  'speech.detect': use,
  release: ({ handle }) => release(handle),
  ping: () => ({ pid: process.pid }),
});
