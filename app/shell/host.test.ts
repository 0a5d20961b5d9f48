import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { createHost } from './host';

/** Answers each question with its process id, and hears no request to quit. */
const HANGING = `#!${process.execPath}
const link = new (require('node:net').Socket)({ fd: 3 });
const tell = (told) => {
  const json = Buffer.from(JSON.stringify(told));
  const head = Buffer.alloc(8);
  head.writeUInt32LE(4 + json.length, 0);
  head.writeUInt32LE(json.length, 4);
  link.write(Buffer.concat([head, json]));
};
tell({ t: 'ready' });
link.on('data', (piece) => {
  for (const [, call] of piece.toString('latin1').matchAll(/"call":(\\d+)/g)) tell({ t: 'reply', call, value: process.pid });
});
`;

it('has another host take the place of one that hangs as it is sent away, and answer what is asked meanwhile', async () => {
  const program = path.join(mkdtempSync(path.join(tmpdir(), 'murvo-host-')), 'host');
  writeFileSync(program, HANGING);
  chmodSync(program, 0o700);
  vi.stubEnv('DISPLAY', ':0');
  const host = createHost({ program, settings: {}, logger: { info() {}, warn() {} } });
  const news: string[] = [];
  host.onDeath(() => news.push('gone'));
  host.onRestart(() => news.push('there'));
  host.start();
  await host.ready;
  const { value: first } = await host.ask({ do: 'anything' });

  const renewals = [host.renew(), host.renew()];
  // Whoever wants to use a window knows at once that there is none.
  expect([news, host.pid()]).toEqual([['gone'], undefined]);
  const { value: second } = await host.ask({ do: 'anything' });
  await Promise.all(renewals);
  expect([news, second]).toEqual([['gone', 'there'], host.pid()]);
  expect(second).not.toBe(first);
  await host.end();
});
