import { expect, it, vi } from 'vitest';
import { createManagedWindow, type WindowPorts } from './window';

it('gives no page the answer to a question of the page before it', async () => {
  const answers: ((text: string) => void)[] = [];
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
      messages: { request: () => new Promise((resolve) => answers.push(resolve)), send: vi.fn() },
    },
    {
      host: host as unknown as WindowPorts['host'],
      logger: { warn: vi.fn() },
      pageOf: () => ({ url: '', isolatedScript: '', pageScript: '' }),
      place: () => ({ x: 0, y: 0, width: 800, height: 700 }),
      gone: vi.fn(),
    },
  );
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
