/*
 * Starts the program in a desktop session and judges it from outside: by its window, exit codes,
 * processes, log and files, and by the requests the service receives. Faults are prepared through
 * the data folder or `murvo.environment` and have to be in place before the start they are meant
 * for. The tests of the sign-in quit and start again in between, so that what was stored is put to
 * use and not only what is in memory.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { createService } from '../service/service';

const password = 'known to this test alone';
const isSignedIn = 'murvo.getState().then(({ state }) => state === "main")';

test('opens its window in the middle of the screen, at the size the screen allows', async ({ desktop, murvo }) => {
  await murvo.start();
  const window = await desktop.input.findWindow('name', '^Murvo$');
  // The centre lies at 210 + 1180 / 2 = 800 and 70 + 860 / 2 = 500, the middle of a screen of 1600
  // by 1000.
  expect(await desktop.input.windowArea(window)).toEqual({ x: 210, y: 70, width: 1180, height: 860 });
  await murvo.main.until('document.querySelector(".auth")');
});

test('comes to the front when it is started again', async ({ desktop, murvo }) => {
  await murvo.start();
  const window = await desktop.input.findWindow('name', '^Murvo$');
  // The editor has to take the focus first. Otherwise the window could have it all along, and the
  // last wait would prove nothing.
  const editor = await desktop.openEditor();
  await editor.focus();
  expect(await murvo.startAgain()).toBe(0);
  await until('Murvo to have the focus', async () => (await desktop.input.focusedWindow()) === window);
});

test('starts and quits also when its data folder takes nothing', async ({ murvo }) => {
  // A plain file in the folder's place makes every attempt to create something below it fail,
  // whatever rights the user has.
  rmSync(murvo.data, { recursive: true });
  writeFileSync(murvo.data, '');
  await murvo.start();
  expect(await murvo.quit()).toBe(0);
});

test('says why when no window can come up, and ends as failed', async ({ desktop: { session }, murvo }) => {
  const monitor = session.start('notifications', 'dbus-monitor', ['interface=org.freedesktop.Notifications']);
  // The monitor has to be on the bus before the program starts, since it does not see
  // notifications sent earlier.
  await until('the monitor', () => readFileSync(monitor.log, 'utf8').includes('NameAcquired'));
  // Qt WebEngine looks here for its helper process, and without that no page can be shown.
  murvo.environment.QTWEBENGINEPROCESS_PATH = '/nowhere';
  expect(await murvo.startAgain()).toBe(1);
  await until('the notification', () => readFileSync(monitor.log, 'utf8').includes('string "Murvo can\'t start"'));
  monitor.child.kill();
});

test('can be tried out beside the copy in use', async ({ murvo }) => {
  await murvo.start();
  expect(await murvo.startAgain('--load-only')).toBe(0);
  // The running copy stays as it was, so the change from 0 to 1 shows that this start tries the
  // engine itself.
  murvo.environment.QTWEBENGINEPROCESS_PATH = '/nowhere';
  expect(await murvo.startAgain('--load-only')).toBe(1);
});

test('leaves no process when it quits', async ({ murvo }) => {
  await murvo.start();
  // Without this, a list that is always empty would pass the check after quitting.
  expect(murvo.processes().length).toBeGreaterThan(2);
  expect(await murvo.quit()).toBe(0);
  expect(murvo.processes()).toEqual([]);
});

test('keeps the sign-in in the keyring and nowhere else', async ({ desktop, murvo, service }) => {
  await murvo.start();
  await murvo.signUp('ada@example.org', password);
  await murvo.quit();

  // Nobody signs up this time, so reaching the main state takes a sign-in that was stored.
  await murvo.start();
  await murvo.main.until(isSignedIn);
  await murvo.quit();

  const token = service.control.find('/v1/account')[0]?.headers.authorization?.replace('Bearer ', '') ?? '';
  // Every text includes the empty string, so without a token the search below would blame the
  // first file it reads.
  expect(token).not.toBe('');
  const files = readdirSync(desktop.session.folder, { recursive: true, withFileTypes: true });
  for (const file of files.filter((entry) => entry.isFile())) {
    const name = path.join(file.parentPath, file.name);
    // In latin1 each byte becomes one character, so binary files can be searched as well.
    const content = readFileSync(name, 'latin1');
    // The name stands on both sides so that a failure tells which file it was.
    expect([name, content.includes(token), content.includes(password)]).toEqual([name, false, false]);
  }

  murvo.environment.DBUS_SESSION_BUS_ADDRESS = 'unix:path=/nowhere';
  await murvo.start();
  await murvo.main.until('murvo.getState().then(({ state }) => state === "auth")');
  expect(murvo.log()).toContain('no OS keyring available; the login will not persist');
});

test('takes the sign-in of one service to no other', async ({ murvo, service, onTestFinished }) => {
  const other = await createService({ port: 0 });
  onTestFinished(other.close);
  // Another person's page is loaded anew, and gives no answer.
  const moveTo = (address: string) => murvo.main.evaluate(`void murvo.saveSettings({ apiBaseUrl: "${address}" })`);
  const isSignedOut = 'murvo.getState().then(({ state, email }) => state === "auth" && email === null)';
  await murvo.start();
  await murvo.signUp();

  await moveTo(other.url);
  await murvo.main.until(isSignedOut);
  // Being signed out has to hold after a new start too, not only in the running program.
  await murvo.quit();
  await murvo.start();
  await murvo.main.until(isSignedOut);
  await murvo.signUp('bob@example.org');
  // There is no second sign-up here: the first service's sign-in has to have been kept while the
  // other one was in use.
  await moveTo(service.url);
  await murvo.main.until('murvo.getState().then(({ account }) => account?.email === "ada@example.org")');

  // Requests without the header add nothing, and the set keeps each different header once.
  const tokensSeenBy = ({ control }: typeof service) =>
    new Set(control.requests.flatMap(({ headers }) => headers.authorization ?? []));
  const [ours, theirs] = [tokensSeenBy(service), tokensSeenBy(other)];
  // Bob's token is one for the other service. Had Ada's been sent there too, its count would be 2.
  expect([ours.size, theirs.size]).toEqual([1, 1]);
  expect(ours).not.toEqual(theirs);
});
