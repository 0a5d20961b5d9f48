import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMicrophone } from './microphone';

interface Device {
  id: string;
  group: string;
}

function createRig(platform = 'linux') {
  const stopped: string[] = [];
  const notices: string[] = [];
  const plugged = new Set(['desk', 'headset']);
  let standard: Device = { id: 'default', group: 'desk' };
  let wanted = '';

  const open = ({ id, group }: Device) => {
    const track = { readyState: 'live', getSettings: () => ({ deviceId: id, groupId: group }), stop: () => {} };
    const stream = { active: true, getTracks: () => [track], getAudioTracks: () => [track] };
    track.stop = () => {
      stopped.push(id);
      stream.active = false;
    };
    return stream as unknown as MediaStream;
  };
  const getUserMedia = vi.fn(async ({ audio }: MediaStreamConstraints = {}) => {
    const { exact = '' } = (typeof audio === 'object' ? audio.deviceId : undefined) as { exact?: string };
    if (!exact) return open(standard);
    if (!plugged.has(exact)) throw new DOMException('gone', 'NotFoundError');
    return open({ id: exact, group: exact });
  });
  const microphone = createMicrophone({
    devices: {
      getUserMedia: (constraints) => getUserMedia({ audio: { deviceId: {}, ...Object(constraints?.audio) } }),
      enumerateDevices: async () =>
        [{ kind: 'audioinput', deviceId: 'default', groupId: standard.group }] as unknown as MediaDeviceInfo[],
    },
    platform,
    preferredMicId: () => wanted,
    attachAnalyser: () => {},
    detachAnalyser: () => {},
    opened: () => {},
    complain: (key) => notices.push(key),
    reportRendererError: () => {},
  });
  return {
    microphone,
    stopped,
    notices,
    getUserMedia,
    choose: (id: string) => {
      wanted = id;
    },
    unplug: (id: string) => plugged.delete(id),
    moveDefaultTo: (group: string) => {
      standard = { id: 'default', group };
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('keeps one stream until another device is wanted or the default moves', async () => {
  const { microphone, getUserMedia, choose, moveDefaultTo, stopped } = createRig();
  const first = await microphone.ensureStream();
  expect(await microphone.ensureStream()).toBe(first);
  moveDefaultTo('headset');
  const second = await microphone.ensureStream();
  expect(second).not.toBe(first);
  choose('desk');
  await microphone.ensureStream();
  expect(getUserMedia).toHaveBeenCalledTimes(3);
  expect(stopped).toEqual(['default', 'default']);
});

it('never leaves a second device open when the choice changes while the first one opens', async () => {
  const { microphone, choose, stopped } = createRig();
  choose('headset');
  const early = microphone.ensureStream();
  choose('desk');
  const late = microphone.ensureStream();
  expect(await early).toBe(await late);
  expect(stopped).toEqual(['headset']);
});

it('records from the default, and says so, when the chosen device is gone', async () => {
  const { microphone, choose, unplug, notices } = createRig();
  choose('headset');
  unplug('headset');
  const stream = await microphone.ensureStream();
  expect(stream.getAudioTracks()[0]?.getSettings().deviceId).toBe('default');
  expect(notices).toEqual(['micPreferredGone']);
});

it('lets the microphone go after a quiet time, but never under a recorder or a start', async () => {
  const { microphone, stopped } = createRig('darwin');
  const recorder = { state: 'recording' };
  microphone.holdMic();
  await microphone.ensureStream();
  // Opening a headset often counts as a change of devices.
  microphone.dropStaleMic();
  microphone.noteRecorder(recorder as MediaRecorder);
  microphone.scheduleMicRelease();
  vi.advanceTimersByTime(3000);
  expect(stopped).toEqual([]);
  recorder.state = 'inactive';
  vi.advanceTimersByTime(3000);
  expect(stopped).toEqual(['default']);
});
