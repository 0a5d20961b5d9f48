import { afterEach, describe, expect, it } from 'vitest';
import { installedSoundServers } from '../../../dev/desktop/sound-server';
import { buildCall, type Computer, startCall, startComputer } from './testing';

let computer: Computer;
afterEach(() => computer.end());

describe.each(installedSoundServers())('with %s', (kind) => {
  it('takes the apps to devices of its own and back to where they were', async () => {
    computer = await startComputer(kind);
    const { choose, open, state } = computer;
    await Promise.all([choose('headset'), choose('webcam')]);
    await open('plays', 'music', null);
    await open('plays', 'meeting', 'screen');
    await open('records', 'talk', null);
    await open('records', 'recorder', 'built-in');
    const before = await state();
    expect(before.apps).toEqual({ music: 'headset', meeting: 'screen', talk: 'webcam', recorder: 'built-in' });

    const { ask } = startCall(computer.session, await buildCall(computer.session.makeFolder('program')), 0);
    expect(await Promise.all([ask('route', 'start'), ask('microphone', 'start')])).toEqual(['done', 'done']);
    await expect.poll(state).toEqual({
      output: 'murvo_call',
      microphone: 'murvo_mic_src',
      apps: { music: 'murvo_call', meeting: 'murvo_call', talk: 'murvo_mic_src', recorder: 'built-in' },
    });
    expect(await Promise.all([ask('route', 'stop'), ask('microphone', 'stop')])).toEqual(['done', 'done']);
    await expect.poll(state).toEqual(before);
    expect(await computer.isClean()).toBe(true);
  });
});
