import { hasBinary } from '../../app/platform/run';
import { startBus } from './bus';
import { orFailure, type Running, type Session } from './session';
import { until } from './until';

export type SoundServerKind = 'pulseaudio' | 'pipewire';

const KINDS: readonly SoundServerKind[] = ['pulseaudio', 'pipewire'];
const PROGRAMS = { pulseaudio: ['pulseaudio'], pipewire: ['pipewire', 'wireplumber', 'pipewire-pulse'] } as const;

/** The better known one first. */
export const installedSoundServers = (): SoundServerKind[] =>
  KINDS.filter((kind) => PROGRAMS[kind].every((program) => hasBinary(program)));

/** As a system has it: what the person chose outlives a restart. */
const PULSEAUDIO = [
  ['-n', '--daemonize=no', '--exit-idle-time=-1', '--disable-shm', '--use-pid-file=no', '--log-level=error'],
  ['module-device-restore', 'module-stream-restore', 'module-native-protocol-unix'].flatMap((name) => ['-L', name]),
].flat();

/** The devices are modules of it. Gives the way to end it: it saves what there is to save, unless it is killed. */
export async function startSoundServer(
  session: Session,
  kind = installedSoundServers()[0],
  devices: readonly string[] = [],
) {
  if (!kind) throw new Error('This computer has no sound server.');
  const running: Running[] = [];
  if (kind === 'pulseaudio') {
    // Only after the devices are there it knows which one was chosen.
    const modules = [...devices, 'module-default-device-restore'].flatMap((name) => ['-L', name]);
    running.push(session.start(kind, kind, [...PULSEAUDIO, ...modules]));
  } else {
    if (!session.environment.DBUS_SESSION_BUS_ADDRESS) await startBus(session);
    // The server and whoever asks for it make this folder, and it ends when they are quicker.
    session.makeFolder(`${session.environment.XDG_RUNTIME_DIR}/pulse`);
    for (const program of PROGRAMS[kind]) {
      const started = session.start(program, program, []);
      running.push(started);
      // Each looks for the one before it once.
      const [command, ...question] = program === 'pipewire-pulse' ? ['pactl', 'info'] : ['pw-cli', 'info', '0'];
      const isUp = until(program, () => session.run(command ?? '', question));
      await orFailure(started, isUp);
    }
  }
  await until('the sound server', () => session.run('pactl', ['info']));
  if (kind === 'pipewire') {
    for (const device of devices) await session.run('pactl', ['load-module', ...device.split(' ')]);
    const isKnown = async () => !(await session.run('pactl', ['get-default-sink'])).startsWith('@');
    if (devices.length > 0) await until('the session manager', isKnown);
  }

  return async (signal: 'SIGTERM' | 'SIGKILL'): Promise<void> => {
    for (const { child, ended } of running.toReversed()) {
      child.kill(signal);
      await ended;
    }
  };
}
