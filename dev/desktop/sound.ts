import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Session } from './session';
import { startSoundServer } from './sound-server';

export interface Sound {
  /** Plays a recording into the virtual microphone and waits for its end. Raw files hold 16 kHz mono samples. */
  speak(file: string): Promise<void>;
  /** Another program plays it, as a call does the voices of the others. Ends with the recording. */
  play(file: string): Promise<void>;
  /** The shortest that is worth a dictation. */
  sayWord(): Promise<void>;
  /** What the microphone hears from now on, as 16 kHz mono samples of 16 bits. */
  listen(): { stop(): Promise<Int16Array> };
  /** Pulls out the headset, which is all the sound there is, under whoever records from it. */
  unplug(): Promise<void>;
  /** Another headset. */
  plugIn(): Promise<void>;
  /** A microphone beside the headset's. It hears nothing, and is the one that the system uses from now on. */
  plugInSilent(): Promise<void>;
  /** Another sound server takes the place of this one, with another headset. */
  restartServer(): Promise<void>;
}

/** A person says "go forward ten meters". */
export const SPEECH = '/usr/share/pocketsphinx/test/data/goforward.raw';

const RAW = ['--raw', '--format=s16le', '--rate=16000', '--channels=1'];

/** A sound server with loudspeakers that nobody hears and a microphone that hears what is played into it. */
export async function startSound(session: Session): Promise<Sound> {
  let endServer = await startSoundServer(session);
  const pactl = (...parameters: string[]) => session.run('pactl', parameters);

  let headsets = 0;
  let microphone = '';
  let modules: string[] = [];
  const load = async (...module: string[]) => modules.push((await pactl('load-module', ...module)).trim());
  async function plugIn() {
    microphone = `microphone-${++headsets}`;
    await load('module-null-sink', 'sink_name=speakers');
    await load('module-null-sink', 'sink_name=voice', 'rate=48000', 'channels=1');
    // Programs hide the monitors of loudspeakers; a source made from one counts as a microphone.
    const named = [`source_name=${microphone}`, `source_properties=device.description=Microphone-${headsets}`];
    await load('module-remap-source', 'master=voice.monitor', ...named);
    await pactl('set-default-sink', 'speakers');
    await pactl('set-default-source', microphone);
    // Unless somebody listens in a hurry, this microphone begins up to two seconds late. Real ones don't.
    session.start('listener', 'parec', ['--latency-msec=20', `--device=${microphone}`, '--raw', '/dev/null']);
  }
  await plugIn();

  const playInto = (device: string) => async (file: string) => {
    const form = file.endsWith('.raw') ? RAW : [];
    await session.run('paplay', [`--device=${device}`, ...form, file], 600_000);
  };
  const speak = playInto('voice');
  const word = path.join(session.home, 'word.raw');

  return {
    speak,
    play: playInto('speakers'),
    async sayWord() {
      if (!existsSync(word)) writeFileSync(word, readFileSync(SPEECH).subarray(0, 32_000));
      await speak(word);
    },
    listen() {
      const file = `${session.home}/heard-${Date.now()}.raw`;
      const recorder = session.start('parec', 'parec', [`--device=${microphone}`, ...RAW.slice(1), file]);
      return {
        async stop() {
          recorder.child.kill('SIGTERM');
          await recorder.ended;
          const bytes = await readFile(file);
          return new Int16Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + (bytes.length & ~1)));
        },
      };
    },
    async unplug() {
      const gone = modules.toReversed();
      modules = [];
      for (const module of gone) await pactl('unload-module', module);
    },
    plugIn,
    async plugInSilent() {
      await load('module-null-sink', 'sink_name=silence');
      const named = ['source_name=silent', 'source_properties=device.description=Silent'];
      await load('module-remap-source', 'master=silence.monitor', ...named);
      await pactl('set-default-source', 'silent');
    },
    async restartServer() {
      await endServer('SIGTERM');
      modules = [];
      endServer = await startSoundServer(session);
      await plugIn();
    },
  };
}
