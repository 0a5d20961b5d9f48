import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import esbuild from 'esbuild';
import { createSession, type Running, type Session } from '../../../dev/desktop/session';
import { type SoundServerKind, startSoundServer } from '../../../dev/desktop/sound-server';
import { until } from '../../../dev/desktop/until';
import { isRecord } from '../../core/records';

export const OUTPUTS = ['speakers', 'headset', 'screen'] as const;
export const MICROPHONES = ['built-in', 'headset-microphone', 'webcam'] as const;
export type Device = (typeof OUTPUTS)[number] | (typeof MICROPHONES)[number];
/** For apps that have a device of their own. These never are the default, whatever else goes. */
const APART = ['projector', 'room'];

const isOutput = (device: Device) => (OUTPUTS as readonly string[]).includes(device);

interface App {
  name: string;
  kind: 'plays' | 'records';
  device: string | null;
  running: Running | null;
}

export type Computer = Awaited<ReturnType<typeof startComputer>>;

/** A computer with a sound server, devices that come and go, and apps that play and record. */
export async function startComputer(kind: SoundServerKind) {
  const session = createSession();
  const pactl = (...parameters: string[]) => session.run('pactl', parameters);
  const isPulseAudio = kind === 'pulseaudio';
  const rank = isPulseAudio ? 'device.class=sound' : 'priority.session=1000';
  function moduleOf(device: Device): string {
    if (isOutput(device)) return `module-null-sink sink_name=${device} sink_properties=${rank}`;
    // A microphone that PulseAudio makes of an output's sound begins up to two seconds late.
    if (isPulseAudio) return `module-null-source source_name=${device}`;
    return `module-remap-source source_name=${device} master=room.monitor source_properties=${rank}`;
  }
  const plugged = new Set<Device>([...OUTPUTS, ...MICROPHONES]);
  // The apart sinks stand first: without PulseAudio each microphone is remapped from room.monitor,
  // which needs the sink room.
  const devices = () => [...APART.map((name) => `module-null-sink sink_name=${name}`), ...[...plugged].map(moduleOf)];
  let endServer = await startSoundServer(session, kind, devices());
  const apps: App[] = [];

  const list = async (what: string): Promise<Record<string, unknown>[]> => {
    const answer: unknown = JSON.parse(await pactl('-f', 'json', 'list', ...what.split(' ')));
    return Array.isArray(answer) ? answer.filter(isRecord) : [];
  };
  const streams = async () => {
    const [playing, recording] = await Promise.all([list('sink-inputs'), list('source-outputs')]);
    const [sinks, sources] = await Promise.all([list('short sinks'), list('short sources')]);
    // A playing stream carries a sink number and a recording one a source number, which decides
    // the list to search. The place is undefined when the device is not in the list that was asked
    // for afterwards.
    return [...playing, ...recording].map(({ index, sink, source, properties }) => ({
      index,
      app: isRecord(properties) ? properties['application.name'] : '',
      place: [...(sink === undefined ? sources : sinks)].find((device) => device.index === (sink ?? source))?.name,
    }));
  };

  async function run(app: App): Promise<void> {
    const how = [app.kind === 'plays' ? '--playback' : '--record', '--raw', `--client-name=${app.name}`];
    const device = app.device ? [`--device=${app.device}`] : [];
    const file = app.kind === 'plays' ? '/dev/zero' : '/dev/null';
    app.running = session.start(app.name, 'pacat', [...how, ...device, file]);
    // A started process is not enough: state can tell an app's place only once the server lists a
    // stream under its client name.
    await until(app.name, async () => (await streams()).some((stream) => stream.app === app.name));
  }

  return {
    session,
    pactl,
    plugged,

    async choose(device: string) {
      const side = (MICROPHONES as readonly string[]).includes(device) ? 'source' : 'sink';
      // PipeWire now and then forgets what a program asked for that leaves at once.
      const choose = async () => {
        await pactl(`set-default-${side}`, device);
        return (await pactl(`get-default-${side}`)).trim() === device;
      };
      await until(`the choice of ${device}`, choose);
    },
    async plug(device: Device) {
      plugged.add(device);
      // The arguments are cut at each space, so none of them may contain one.
      await pactl('load-module', ...moduleOf(device).split(' '));
    },
    async unplug(device: Device) {
      plugged.delete(device);
      const modules = (await pactl('list', 'short', 'modules')).split('\n');
      const module = modules.find((line) => line.includes(`_name=${device}`) && !line.includes('murvo'));
      await pactl('unload-module', module?.split('\t')[0] ?? '');
    },
    /** Without a device it follows the default. */
    async open(kind: App['kind'], name: string, device: string | null) {
      const app: App = { name, kind, device, running: null };
      apps.push(app);
      await run(app);
    },
    /** The apps come back with it. */
    async restart() {
      // It saves a choice after a second, and has lost it otherwise.
      if (!isPulseAudio) await pause(1200);
      await endServer(isPulseAudio ? 'SIGTERM' : 'SIGKILL');
      await Promise.all(apps.map(({ running }) => running?.ended));
      // Made from plugged as it is now, so what was unplugged before stays away. The new ending
      // replaces the old one, or the next restart would call that of a server already gone.
      endServer = await startSoundServer(session, kind, devices());
      for (const app of apps) await run(app);
    },
    /** What the person sees and hears. */
    async state() {
      // Streams of other clients, such as the call's loopback, are left out. Two streams of one
      // app share a key, and the later one wins.
      const places = (await streams()).flatMap(({ app, place }) =>
        apps.some(({ name }) => name === app) ? [[app, place]] : [],
      );
      return {
        output: (await pactl('get-default-sink')).trim(),
        microphone: (await pactl('get-default-source')).trim(),
        apps: Object.fromEntries(places),
      };
    },
    async isClean() {
      // Modules are listed with their arguments, so a leftover loopback shows by its source
      // murvo_call.monitor, though its stream is named Murvo-call. Case counts here.
      const objects = [await pactl('list', 'short', 'modules'), await pactl('list', 'short', 'sinks')];
      return !`${objects}${await pactl('list', 'short', 'sources')}`.includes('murvo');
    },
    end: session.end,
  };
}

export async function buildCall(folder: string, source = 'app/calls/routing/call.testing.ts'): Promise<string> {
  const script = path.join(folder, 'call.mjs');
  await esbuild.build({ entryPoints: [source], bundle: true, platform: 'node', format: 'esm', outfile: script });
  return script;
}

/** Murvo, as far as it changes the sound. Loses the answer to every so manieth question. */
export function startCall(session: Session, script: string, lostEvery: number) {
  // Output can arrive in pieces that end anywhere, so it is gathered here and cut into lines anew
  // at each look.
  let answers = '';
  const running = session.start('call', process.execPath, [script, session.home, `${lostEvery}`], {
    input: '',
    keepInputOpen: true,
    onTold: (text) => {
      answers += text;
    },
  });
  let asked = 0;
  const ask = async (...command: readonly unknown[]): Promise<string> => {
    running.child.stdin?.write(`${JSON.stringify(command)}\n`);
    // Answers are matched by the count of commands sent before, from 0. The space belongs to the
    // match: without it, 1 would also find the answer to 10.
    const number = `${asked++} `;
    // The last piece is dropped, as it may be half a line: after a finished "0 ok" and a begun "1
    // o", only "0 ok" counts.
    const lines = () => answers.split('\n').slice(0, -1);
    const answer = await until(`an answer to ${command}`, () => lines().find((line) => line.startsWith(number)));
    return answer.slice(number.length);
  };
  return {
    ask,
    async kill() {
      // SIGKILL leaves the call no chance to put anything back, so what it loaded into the server
      // is still there for the next run to find.
      running.child.kill('SIGKILL');
      await running.ended;
    },
    ended: running.ended,
    log: running.log,
  };
}

export const wait = (ms: number) => pause(ms);
