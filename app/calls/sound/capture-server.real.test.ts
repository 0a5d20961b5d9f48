import { existsSync, readFileSync } from 'node:fs';
import { afterEach, describe, expect, it } from 'vitest';
import { SPEECH } from '../../../dev/desktop/sound';
import { installedSoundServers } from '../../../dev/desktop/sound-server';
import { until } from '../../../dev/desktop/until';
import { buildCall, type Computer, type Device, startComputer, wait } from '../routing/testing';

let computer: Computer;
afterEach(() => computer.end());

describe.skipIf(!existsSync(SPEECH)).each(installedSoundServers())('with %s', (kind) => {
  it('hears what the computer plays, wherever the person lets it play, also after the server’s death', async () => {
    computer = await startComputer(kind);
    const { session, choose, restart, pactl } = computer;
    const script = await buildCall(session.makeFolder('program'), 'app/calls/sound/capture.testing.ts');
    const { log } = session.start('capture', process.execPath, [script]);
    const count = (line: string) => readFileSync(log, 'utf8').split(line).length - 1;
    const hears = async (device: Device) => {
      const before = count('heard');
      const play = `head -c 40000 ${SPEECH} | pacat --playback --device=${device} --format=s16le --rate=16000 --channels=1`;
      await session.run('sh', ['-c', play]);
      return until(`words from ${device}`, () => count('heard') > before, { within: 3000 }).catch(() => false);
    };

    await until('the recorder', () => count('listening') === 1);
    expect(await hears('speakers')).toBe(true);
    // A microphone is plugged in where there was none.
    await pactl('set-default-source', 'speakers.monitor');
    await choose('webcam');
    await wait(1000);
    expect(await hears('speakers')).toBe(true);
    await choose('headset');
    await until('the other output', () => count('listening') === 2);
    expect(await hears('headset')).toBe(true);
    await restart();
    await until('the recorder again', () => count('listening') >= 3);
    expect(await hears('headset')).toBe(true);
  }, 60_000);
});
