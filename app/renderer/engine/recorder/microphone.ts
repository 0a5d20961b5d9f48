import type { TextKey } from '../../../texts';
import { latest } from '../../kit/latest';

export interface MicrophonePorts {
  devices: Pick<MediaDevices, 'getUserMedia' | 'enumerateDevices'>;
  platform: string;
  /** Empty for the system's default. */
  preferredMicId(): string;
  /** Reads the devices again. The chosen one may have got a new id, and `preferredMicId` gives that one afterwards. */
  refreshMicList(): Promise<void>;
  /** The page holds a stream: from now on devices have names. */
  opened(): void;
  complain(key: TextKey): void;
  reportRendererError(where: string, failure: unknown): void;
}

export type Microphone = ReturnType<typeof createMicrophone>;

const MIC_IDLE_RELEASE_MS = 180_000;
/** Where the system shows the microphone as in use; a little over the longest tail of a take. */
const MIC_RELEASE_AFTER_TAKE_MS = 3000;

/** An opening that takes longer hangs: the next take tries anew. */
const OPENING_LIMIT_MS = 5000;
/** A slow list of devices never holds up a dictation. */
const LIST_WAIT_MS = 50;

const MIC_CONSTRAINTS: MediaTrackConstraints = {
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
};

/** Not every failure of a device is an `Error`: the one for a device that is gone has only a name. */
const nameOf = (failure: unknown) => String(Object(failure).name);
/** No microphone, or not the one that was asked for. */
export const isMissing = (failure: unknown) => ['NotFoundError', 'OverconstrainedError'].includes(nameOf(failure));

export function micFailureKey(failure: unknown): TextKey {
  if (['NotAllowedError', 'SecurityError'].includes(nameOf(failure))) return 'micUnavailable';
  return isMissing(failure) ? 'micNoDevice' : 'micBusy';
}

const stop = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/**
 * The one stream that everything in the page records from. Opening a device takes hundreds of milliseconds, so it stays
 * open between takes and is let go after a quiet time.
 */
export function createMicrophone(ports: MicrophonePorts) {
  let stream: MediaStream | null = null;
  // What is really recorded from, not what was asked for.
  let streamDeviceId = '';
  let streamGroupId = '';
  let openedFor = '';
  let opening: { wanted: string; since: number; stream: Promise<MediaStream> } | null = null;
  let micIdleTimer: ReturnType<typeof setTimeout> | undefined;
  /** Between `holdMic` and `scheduleMicRelease` somebody is about to record. */
  let held = false;
  const recorders = new Set<MediaRecorder>();
  const turn = latest();

  function forgetEnded(): void {
    for (const recorder of recorders) if (recorder.state === 'inactive') recorders.delete(recorder);
  }

  function micBusy(): boolean {
    forgetEnded();
    return held || opening !== null || recorders.size > 0;
  }

  async function inputs(): Promise<MediaDeviceInfo[]> {
    const late = new Promise<MediaDeviceInfo[]>((resolve) => setTimeout(resolve, LIST_WAIT_MS, []));
    const devices = await Promise.race([ports.devices.enumerateDevices(), late]).catch(() => []);
    return devices.filter(({ kind }) => kind === 'audioinput');
  }

  async function streamStillRight(open: MediaStream, wanted: string): Promise<boolean> {
    if (!open.active || open.getAudioTracks().some((track) => track.readyState !== 'live')) return false;
    if (wanted && wanted === streamDeviceId) return true;
    // The default stands in for a device that is not plugged in, until it is back.
    if (wanted) return wanted === openedFor && !(await inputs()).some(({ deviceId }) => deviceId === wanted);
    // Sound servers there take an open stream along to the new default, and the groups tell nothing.
    if (ports.platform === 'linux') return true;
    if (streamDeviceId !== 'default' || !streamGroupId) return true;
    // "default" carries the group of the device it points at now.
    const standard = (await inputs()).find(({ deviceId }) => deviceId === 'default');
    return !standard?.groupId || standard.groupId === streamGroupId;
  }

  function dropStream(): void {
    if (stream) stop(stream);
    stream = null;
    streamDeviceId = '';
    streamGroupId = '';
  }

  async function capture(wanted: string): Promise<MediaStream> {
    const open = (audio: MediaTrackConstraints) => ports.devices.getUserMedia({ audio });
    if (!wanted) return open(MIC_CONSTRAINTS);
    try {
      return await open({ ...MIC_CONSTRAINTS, deviceId: { exact: wanted } });
    } catch (failure) {
      if (!isMissing(failure)) throw failure;
      // A press in the first second after the start may come before the devices were read.
      await ports.refreshMicList();
      const renewed = ports.preferredMicId();
      if (renewed !== wanted) return capture(renewed);
      ports.reportRendererError(`ensureStream (preferred mic ${wanted} unavailable)`, failure);
      ports.complain('micPreferredGone');
      return open(MIC_CONSTRAINTS);
    }
  }

  async function obtain(wanted: string, isNewest: () => boolean): Promise<MediaStream> {
    const before = stream;
    const right = before !== null && (await streamStillRight(before, wanted));
    if (!isNewest()) return ensureStream();
    if (right && before === stream) return before;
    dropStream();
    const opened = await capture(wanted);
    if (!isNewest()) {
      stop(opened);
      return ensureStream();
    }
    stream = opened;
    openedFor = wanted;
    const track = opened.getAudioTracks()[0]?.getSettings();
    streamDeviceId = track?.deviceId ?? '';
    streamGroupId = track?.groupId ?? '';
    ports.opened();
    return opened;
  }

  /** The stream to record from. One opening serves everybody who wants the same device. */
  function ensureStream(): Promise<MediaStream> {
    const wanted = ports.preferredMicId();
    const since = performance.now();
    if (opening?.wanted === wanted && since - opening.since < OPENING_LIMIT_MS) return opening.stream;
    const mine = { wanted, since, stream: obtain(wanted, turn()) };
    opening = mine;
    const over = () => {
      if (opening === mine) opening = null;
    };
    mine.stream.then(over, over);
    return mine.stream;
  }

  function holdMic(): void {
    clearTimeout(micIdleTimer);
    held = true;
  }

  function scheduleMicRelease(): void {
    clearTimeout(micIdleTimer);
    held = false;
    const quick = ports.platform === 'darwin' || ports.platform === 'win32';
    micIdleTimer = setTimeout(releaseMic, quick ? MIC_RELEASE_AFTER_TAKE_MS : MIC_IDLE_RELEASE_MS);
  }

  function releaseMic(): void {
    if (micBusy()) scheduleMicRelease();
    else dropStream();
  }

  return {
    ensureStream,
    holdMic,
    scheduleMicRelease,
    /** The stream stays open as long as this recorder runs. */
    noteRecorder(recorder: MediaRecorder) {
      forgetEnded();
      recorders.add(recorder);
    },
    isOpen: () => stream?.active === true,
    /** Another device was chosen, plugged in or unplugged: the next take looks anew. */
    dropStaleMic(): void {
      if (!micBusy()) dropStream();
    },
  };
}
