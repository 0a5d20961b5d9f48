import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect } from 'vitest';
import { soundAddress } from '../../app/shared/sound-address';
import type { Desktop } from '../desktop/desktop';
import type { Murvo } from '../desktop/murvo';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { cannotHear } from '../service/testing';

async function signIn(murvo: Murvo): Promise<void> {
  await murvo.start();
  await murvo.signUp();
}

/** Answers the dialog that a call of the page opens: with a file's path, or with none. */
async function answer({ input, session }: Desktop, murvo: Murvo, call: string, file: string | null) {
  const reply = murvo.main.evaluate(call);
  const dialog = await input.findWindow('name', '^(Open|Save|Murvo — )');
  await input.focusWindow(dialog);
  if (file === null) await input.press('Escape');
  else {
    await input.press('ctrl', 'a');
    await input.type(path.join(session.home, file));
    await input.press('Return');
  }
  return reply;
}

describe('files', () => {
  test('the person’s data go into a file of their choice and come back', async ({ desktop, murvo, service }) => {
    await signIn(murvo);
    await murvo.main.evaluate('murvo.saveDictionary(["DevOps", "Ада"])');
    const file = path.join(desktop.session.home, 'my data.json');
    expect(await answer(desktop, murvo, 'murvo.exportAccount()', 'my data.json')).toEqual({ ok: true, path: file });
    expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ dictionary: ['DevOps', 'Ада'] });

    await murvo.main.evaluate('murvo.saveDictionary([])');
    expect(await answer(desktop, murvo, 'murvo.importAccount()', null)).toEqual({ ok: false, cancelled: true });
    expect(await answer(desktop, murvo, 'murvo.importAccount()', 'my data.json')).toMatchObject({
      ok: true,
      body: { dictionary_terms_added: 2 },
    });
    expect(service.control.find('/v1/account/import')).toHaveLength(1);
  });

  test('a photo goes from the disk into the support chat', async ({ desktop, murvo, service }) => {
    await signIn(murvo);
    const photo = Buffer.from('not really a picture');
    writeFileSync(path.join(desktop.session.home, 'photo.PNG'), photo);
    expect(await answer(desktop, murvo, 'murvo.supportPick()', 'photo.PNG')).toEqual({
      ...{ ok: true, name: 'photo.PNG', mime: 'image/png', size: photo.length, video: false },
    });
    expect(await murvo.main.evaluate('murvo.supportUpload("Look")')).toMatchObject({ ok: true });
    const [sent] = service.control.find('/v1/support/attachments');
    const sha256 = createHash('sha256').update(photo).digest('hex');
    expect(sent?.parts).toMatchObject([{ text: 'Look' }, { file: 'photo.PNG', type: 'image/png', sha256 }]);
  });

  test.skipIf(cannotHear())('a text is read aloud into a file that the window can play', async ({ murvo }) => {
    await signIn(murvo);
    const clip = await murvo.main.evaluate('murvo.voiceSay("Good morning")');
    expect(clip).toEqual({ ok: true, file: expect.stringContaining('/Downloads/Murvo/murvo-') });
    const address = soundAddress((clip as { file: string }).file);
    const length = `new Promise((done) => {
      const sound = new Audio(${JSON.stringify(address)});
      sound.onloadedmetadata = () => done(sound.duration);
      sound.onerror = () => done(sound.error.message);
    })`;
    expect(await murvo.main.evaluate(length)).toBeGreaterThan(0.3);
  });

  test('a voice message is dragged into another program', async ({ desktop, murvo }) => {
    const { input, session } = desktop;
    await murvo.start();
    // The home folder of this program is its own, and so are its downloads.
    const downloads = session.makeFolder(path.resolve(murvo.data, '../../Downloads'));
    const clip = path.join(session.makeFolder(path.join(downloads, 'Murvo')), 'murvo-2025-11-09-143005.mp3');
    writeFileSync(clip, 'sound');
    session.giveToUser(clip);

    const editor = await desktop.openEditor();
    await session.run('xdotool', ['windowsize', editor.window, '600', '500', 'windowmove', editor.window, '0', '0']);
    const window = await input.findWindow('name', '^Murvo$');
    await session.run('xdotool', ['windowmove', window, '700', '100']);
    await input.focusWindow(window);
    const { x, y } = await input.windowArea(window);
    await input.movePointer(x + 400, y + 400);
    await input.holdButton('left');
    await murvo.main.evaluate(`murvo.dragFile(${JSON.stringify(clip)})`);
    // The program's icon follows the pointer, and the editor answers to its movements.
    await until('the drag', async () => {
      await input.movePointer(280, 250);
      await input.movePointer(300, 250);
      return desktop.picture().colourAt(322, 272) !== '#ffffff';
    });
    for (const x of [310, 320, 330]) await input.movePointer(x, 250);
    await input.releaseButton('left');
    await until('the clip in the editor', async () =>
      (await session.run('xdotool', ['getwindowname', editor.window])).includes('murvo-2025-11-09-143005'),
    );
  });
});
