import { expect, it, vi } from 'vitest';
import type { PageMessages } from './contract';
import { createManagedWindow, type WindowPorts } from './window';

function open(request: PageMessages['request'] = vi.fn()) {
  const told: unknown[] = [];
  const host = { send: vi.fn(), sendToPage: (_: number, text: string) => told.push(JSON.parse(text)) };
  const window = createManagedWindow(
    1,
    {
      kind: 'main',
      title: 'Murvo',
      width: 800,
      height: 700,
      transparent: false,
      page: 'index.html',
      bridge: 'main',
      messages: { request, send: vi.fn() },
    },
    {
      host: host as unknown as WindowPorts['host'],
      logger: { warn: vi.fn() },
      pageOf: () => ({ url: '', isolatedScript: '', pageScript: '' }),
      place: () => ({ x: 0, y: 0, width: 800, height: 700 }),
      keyboardWindow: () => null,
      gone: vi.fn(),
    },
  );
  return { window, host, told };
}

it('gives no page the answer to a question of the page before it', async () => {
  const answers: ((text: string) => void)[] = [];
  const { window, told } = open(() => new Promise((resolve) => answers.push(resolve)));
  const ask = () => {
    const text = Buffer.from(JSON.stringify({ channel: 'history', id: 1 }));
    window.hear('message', { text: text.length }, text);
  };

  ask();
  window.hear('loading', {}, Buffer.alloc(0));
  ask();
  answers[0]?.('of the person before');
  answers[1]?.('of this one');
  await vi.waitFor(() => expect(told).toEqual([{ id: 1, payload: 'of this one' }]));
});

it('makes a window anew whose page could not be loaded, as one whose page has died', () => {
  const { window, host } = open();
  window.hear('failed', {}, Buffer.alloc(0));
  expect([window.isLoading(), window.isPageGone()]).toEqual([false, true]);
  host.send.mockClear();
  window.reload();
  expect(host.send.mock.calls.map(([{ do: operation }]) => operation)).toEqual(['destroy', 'create']);
  expect([window.isLoading(), window.isPageGone()]).toEqual([true, false]);
});
