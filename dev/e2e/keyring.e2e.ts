import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

const isIn = (state: string) => `murvo.getState().then(({ state }) => state === "${state}")`;

test('starts and quits while the keyring asks for its password, and signs in when it has got it', async ({
  desktop,
  murvo,
}) => {
  await murvo.start();
  await murvo.signUp();
  await murvo.quit();
  const service = ['--dest=org.freedesktop.secrets', '/org/freedesktop/secrets', 'org.freedesktop.Secret.Service.Lock'];
  const login = 'array:objpath:/org/freedesktop/secrets/collection/login';
  await desktop.session.run('dbus-send', ['--session', '--print-reply', ...service, login]);

  // Somebody who can't wait opens it from the menu while it still comes up, to stay hidden.
  const atLogin = murvo.start('--autostart');
  await until('the second start', () => murvo.timesLogged('Murvo starting') === 2);
  expect(await murvo.startAgain()).toBe(0);
  await atLogin;
  await desktop.input.findWindow('name', '^Murvo$');
  await murvo.main.until(isIn('auth'));
  expect(await murvo.quit()).toBe(0);

  await murvo.start();
  await desktop.input.focusWindow(await desktop.input.findWindow('name', 'Unlock'));
  await desktop.input.type('murvo\n');
  await murvo.main.until(isIn('main'));
});
