import path from 'node:path';
import { createService } from '../service/service';
import { createDesktop, type Desktop } from './desktop';
import type { Murvo } from './murvo';

const pictures = path.resolve('.cache/demonstration');

async function signIn(murvo: Murvo): Promise<void> {
  await murvo.main.until('murvo.getState().then(({ reachable }) => reachable)');
  const answer = await murvo.main.evaluate('murvo.signup("guest@example.org", "a password of its own")');
  await murvo.main.until('murvo.getState().then(({ state }) => state === "main")').catch(() => {
    throw new Error(`Signing in failed: ${JSON.stringify(answer)}`);
  });
}

async function show(desktop: Desktop): Promise<void> {
  const service = await createService({ port: 0 });
  service.warm();
  const murvo = desktop.createMurvo({ settings: { apiBaseUrl: service.url, welcomed: true, uiLanguage: 'en' } });
  try {
    await murvo.start();
    await signIn(murvo);
    console.log('Murvo is open and signed in.');
    const window = await desktop.input.findWindow('name', '^Murvo$');
    desktop.savePicture(path.join(pictures, 'window.png'), await desktop.input.windowArea(window));
    console.log(`Pictures: ${pictures}`);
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
