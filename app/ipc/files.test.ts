import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { exportStamp } from './data';
import { type Rig, startHandlers } from './testing';

let rig: Rig;
let folder: string;
beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'murvo-files-'));
  rig = await startHandlers({ downloads: folder });
});
afterEach(async () => {
  vi.useRealTimers();
  await rig.end();
  rmSync(folder, { recursive: true });
});

/** The person will pick this file. */
function pick(name: string, content: string | number = 'data'): string {
  const file = path.join(folder, name);
  writeFileSync(file, typeof content === 'string' ? content : '');
  if (typeof content === 'number') truncateSync(file, content);
  rig.world.picked = file;
  return file;
}

const MEBIBYTE = 1024 * 1024;

describe('a support attachment', () => {
  it.each<[name: string, size: number, reply: object]>([
    ['clip.MOV', 150 * MEBIBYTE, { ok: false, tooBig: true, size: 150 * MEBIBYTE, cap: 100 * MEBIBYTE }],
    ['photo.jpg', 30 * MEBIBYTE, { ok: false, tooBig: true, size: 30 * MEBIBYTE, cap: 25 * MEBIBYTE }],
    ['clip.webm', 30 * MEBIBYTE, { ok: true, name: 'clip.webm', mime: 'video/webm', size: 30 * MEBIBYTE, video: true }],
    ['photo.png', 0, { ok: false, badFile: true }],
    ['photo', 5, { ok: false, badFile: true }],
    ['letter.pdf', 5, { ok: false, badFile: true }],
  ])('%s of %i bytes', async (name, size, reply) => {
    pick(name, size);
    expect(await rig.ask('support-pick')).toEqual(reply);
  });

  it('is sent once, after its caption', async () => {
    const where = { path: '/v1/support/attachments' };
    rig.service.control.script({ ...where, body: { id: 'm1' } }, { ...where, status: 401 });
    const upload = () => rig.ask('support-upload', { caption: 'Look' });
    expect(await upload()).toEqual({ ok: false, badFile: true });

    pick('photo.png', 'picture');
    await rig.ask('support-pick');
    rig.world.picked = null;
    expect(await rig.ask('support-pick')).toEqual({ ok: false, cancelled: true });
    expect(await upload()).toEqual({ ok: true, body: { id: 'm1' } });
    expect(rig.service.control.find(where.path)[0]?.parts).toMatchObject([
      { name: 'text', text: 'Look' },
      { name: 'file', file: 'photo.png', type: 'image/png', size: 7 },
    ]);
    expect(await upload()).toEqual({ ok: false, badFile: true });

    const file = pick('photo.png');
    await rig.ask('support-pick');
    rmSync(file);
    expect(await upload()).toEqual({ ok: false, badFile: true });
    pick('photo.png');
    await rig.ask('support-pick');
    expect([await upload(), rig.world.token]).toEqual([{ ok: false, status: 401 }, null]);
  });

  it('stays held while nobody is signed in', async () => {
    pick('photo.png');
    await rig.ask('support-pick');
    const { token } = rig.world;
    rig.world.token = null;
    expect([await rig.ask('support-pick'), await rig.ask('support-upload')]).toEqual([
      { ok: false, status: 401 },
      { ok: false, status: 401 },
    ]);
    rig.world.token = token;
    rig.service.control.script({ path: '/v1/support/attachments', body: {} });
    expect(await rig.ask('support-upload')).toMatchObject({ ok: true });
  });
});

describe('an export', () => {
  const exported = { format: 'murvo-account', history: ['Привет'] };

  it.each([
    ['account-export', '/v1/account/export', 'murvo-data-'],
    ['voice-passport-export', '/v1/voice-passport', 'murvo-voice-passport-'],
  ])('%s is the service’s own answer in the file that the person chose', async (channel, where, name) => {
    rig.service.control.script({ path: where, body: exported });
    const file = pick('mine.json', 'an older export');
    expect(await rig.ask(channel)).toEqual({ ok: true, path: file });
    expect(readFileSync(file, 'utf8')).toBe(JSON.stringify(exported, null, 2));
    const suggested = path.join(folder, name);
    expect(rig.world.done[0]?.replace(/\d{8}-\d{6}\.json$/, '')).toBe(`save as ${suggested}`);
  });

  it('asks for no file when there is nothing to save, and tells when it can’t be written', async () => {
    rig.service.control.script({ path: '/v1/account/export', status: 500, body: { detail: 'no' } });
    expect(await rig.ask('account-export')).toEqual({ ok: false, status: 500, message: 'no' });
    rig.service.control.script({ path: '/v1/account/export', status: 204 });
    expect(await rig.ask('account-export')).toEqual({ ok: false, status: 0, message: 'genericError' });
    expect(rig.world.done).toEqual([]);

    rig.service.control.script({ path: '/v1/account/export', times: 2, body: exported });
    expect(await rig.ask('account-export')).toEqual({ ok: false, cancelled: true });
    rig.world.picked = path.join(folder, 'nowhere/mine.json');
    expect(await rig.ask('account-export')).toEqual({ ok: false, message: expect.stringContaining('ENOENT') });
  });

  it('bears the time in UTC', () => {
    expect(exportStamp(new Date('2025-11-09T22:00:05-05:00'))).toBe('20251110-030005');
  });
});

describe('an import', () => {
  const where = { path: '/v1/account/import' };

  it('sends the file’s content back as it is, and tells what came in', async () => {
    const counts = { history_imported: 3 };
    rig.service.control.script({ ...where, body: counts }, { path: '/v1/voice-passport/import', body: {} });
    pick('data.json', '{"format":"murvo-account"}');
    expect(await rig.ask('account-import')).toEqual({ ok: true, body: counts });
    expect(rig.asked()).toEqual([['POST /v1/account/import', { format: 'murvo-account' }]]);
    expect(await rig.ask('voice-passport-import')).toEqual({ ok: true, imported: 0 });
  });

  it.each<[content: string, status: number, asked: number, reply: object]>([
    ['no JSON', 200, 0, { ok: false, badFile: true }],
    ['{}', 422, 1, { ok: false, badFile: true }],
    ['{}', 500, 1, { ok: false, status: 500, message: 'HTTP 500' }],
    ['{}', 401, 1, { ok: false, status: 401 }],
  ])('of %j answered with %i', async (content, status, asked, reply) => {
    rig.service.control.script({ ...where, status });
    pick('data.json', content);
    expect(await rig.ask('account-import')).toEqual(reply);
    expect(rig.asked()).toHaveLength(asked);
    expect(rig.world.log).toEqual(status === 500 ? ['WARN account import failed: HTTP 500'] : []);
  });

  it('opens no dialog for a stranger', async () => {
    pick('data.json', '{}');
    rig.world.token = null;
    expect(await rig.ask('account-import')).toEqual({ ok: false, status: 401 });
  });
});

it('signs out once the account is deleted', async () => {
  rig.service.control.script({ path: '/v1/account', status: 500 }, { path: '/v1/account', status: 204 });
  await rig.ask('account-delete');
  expect(rig.world.done).toEqual([]);
  await rig.ask('account-delete');
  expect(rig.world.done).toEqual(['clips forgotten', 'state auth']);
});

it('forgets how the person writes in two steps, and not the second without the first', async () => {
  rig.service.control.script(
    { path: '/v1/style-profile/reset', status: 500 },
    { path: '/v1/style-profile/reset', body: {} },
    { path: '/v1/lexicon', body: {} },
  );
  expect(await rig.ask('voice-forget')).toMatchObject({ ok: false, status: 500 });
  expect(await rig.ask('voice-forget')).toEqual({ ok: true });
  expect(rig.asked().flat()).toEqual([
    'POST /v1/style-profile/reset',
    {},
    'POST /v1/style-profile/reset',
    {},
    'DELETE /v1/lexicon',
  ]);
});
