import path from 'node:path';
import { createService } from '../service/service';
import { createDesktop, type Desktop } from './desktop';
import { dictate } from './dictate';
import type { Murvo } from './murvo';
import { SPEECH } from './sound';
import { until } from './until';

const pictures = path.resolve('.cache/demonstration');
const picture = (name: string) => path.join(pictures, `${name}.png`);

/** Holds both Control keys in front of an editor, speaks, and gives the text that then stands there. */
async function dictateIntoEditor(desktop: Desktop, murvo: Murvo): Promise<string> {
  const editor = await desktop.openEditor();
  await editor.focus();
  await dictate(desktop, murvo, async () => {
    await desktop.sound.speak(SPEECH);
    desktop.savePicture(picture('pill'), { x: 480, y: 760, width: 640, height: 240 });
  });
  const text = await until('the text in the editor', editor.text, { within: 30_000 });
  desktop.savePicture(picture('editor'), await desktop.input.windowArea(editor.window));
  return text;
}

async function show(desktop: Desktop): Promise<void> {
  const service = await createService({ port: 0 });
  service.warm();
  const murvo = desktop.createMurvo({ settings: { apiBaseUrl: service.url, welcomed: true, uiLanguage: 'en' } });
  try {
    await murvo.start();
    await murvo.signUp();
    const window = await desktop.input.findWindow('name', '^Murvo$');
    desktop.savePicture(picture('window'), await desktop.input.windowArea(window));
    console.log('Murvo is open and signed in. Now a recorded voice dictates into a text editor.');
    console.log(`The editor holds: ${await dictateIntoEditor(desktop, murvo)}`);
    console.log(`Pictures of window, pill and editor: ${pictures}`);
    await murvo.quit();
  } catch (failure) {
    desktop.keepTraces(pictures);
    throw failure;
  } finally {
    await service.close();
  }
}

const desktop = await createDesktop();
try {
  await show(desktop);
} catch (failure) {
  console.error(failure instanceof Error ? failure.message : failure);
  console.error(`Logs and a picture of the screen: ${pictures}`);
  process.exitCode = 1;
} finally {
  await desktop.end();
}
