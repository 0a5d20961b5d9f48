import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMicrophone } from './microphone';

interface Device {
  id: string;
  group: string;
}

function fakeStream({ id, group }: Device, stopped: string[]) {
  const track = { readyState: 'live', getSettings: () => ({ deviceId: id, groupId: group }), stop: () => {} };
  const stream = { active: true, getTracks: () => [track], getAudioTracks: () => [track] };
  track.stop = () => {
    stopped.push(id);
    stream.active = false;
  };
  return stream as unknown as MediaStream;
}

function createRig(platform = 'linux') {
  const stopped: string[] = [];
  const notices: string[] = [];
  const plugged = new Set(['desk', 'headset']);
  let standard: Device = { id: 'default', group: 'desk' };
  let wanted = '';
  /** What the list of devices makes of an id that was stored at an earlier start. */
  const renamed = new Map([['headset, last week', 'headset']]);

  const open = (device: Device) => fakeStream(device, stopped);
  const getUserMedia = vi.fn(async ({ audio }: MediaStreamConstraints = {}) => {
    const { exact = '' } = (typeof audio === 'object' ? audio.deviceId : undefined) as { exact?: string };
    if (!exact) return open(standard);
    // As the page engine does it: neither an `Error` nor a `DOMException`.
    if (!plugged.has(exact)) return Promise.reject({ name: 'OverconstrainedError', constraint: 'deviceId' });
    return open({ id: exact, group: exact });
  });
  const microphone = createMicrophone({
    devices: {
      getUserMedia: (constraints) => getUserMedia({ audio: { deviceId: {}, ...Object(constraints?.audio) } }),
      enumerateDevices: async () =>
        [{ deviceId: 'default', groupId: standard.group }, ...[...plugged].map((deviceId) => ({ deviceId }))].map(
          (device) => ({ kind: 'audioinput', ...device }) as unknown as MediaDeviceInfo,
        ),
    },
    platform,
    preferredMicId: () => wanted,
    refreshMicList: async () => {
      wanted = renamed.get(wanted) ?? wanted;
    },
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
    plug: (id: string) => plugged.add(id),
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
  const { microphone, getUserMedia, choose, moveDefaultTo, stopped } = createRig('darwin');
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

it('leaves a moved default to the sound server on Linux, and records at once', async () => {
  const { microphone, moveDefaultTo, getUserMedia } = createRig('linux');
  await microphone.ensureStream();
  moveDefaultTo('headset');
  await microphone.ensureStream();
  expect(getUserMedia).toHaveBeenCalledOnce();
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

it('tries anew when a device hangs, and stops the stream that comes after all', async () => {
  const { microphone, getUserMedia, stopped } = createRig();
  const late = fakeStream({ id: 'late', group: 'late' }, stopped);
  let answer = () => {};
  getUserMedia.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = () => resolve(late);
      }),
  );
  const first = microphone.ensureStream();
  vi.advanceTimersByTime(5000);
  const second = await microphone.ensureStream();
  answer();
  expect(await first).toBe(second);
  expect(stopped).toEqual(['late']);
});

it('records from the default while the chosen device is gone, says so once, and goes back to it', async () => {
  const { microphone, choose, unplug, plug, notices } = createRig();
  const recordsFrom = async () => (await microphone.ensureStream()).getAudioTracks()[0]?.getSettings().deviceId;
  choose('headset');
  unplug('headset');
  expect(await recordsFrom()).toBe('default');
  expect(await recordsFrom()).toBe('default');
  expect(notices).toEqual(['micPreferredGone']);
  plug('headset');
  expect(await recordsFrom()).toBe('headset');
});

it('records at once from a chosen device that has got another id since', async () => {
  const { microphone, choose, notices, getUserMedia } = createRig();
  choose('headset, last week');
  const stream = await microphone.ensureStream();
  expect(stream.getAudioTracks()[0]?.getSettings().deviceId).toBe('headset');
  expect(await microphone.ensureStream()).toBe(stream);
  expect(getUserMedia).toHaveBeenCalledTimes(2);
  expect(notices).toEqual([]);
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
