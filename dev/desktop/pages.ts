import { createServer } from 'node:net';
import { WebSocket } from 'undici';
import type { Input } from './input';
import { type Patience, until } from './until';

export type PageName = 'main' | 'pill';

/** A page of the program, reached through the engine's own inspector. */
export interface Page {
  /** The value of an expression; a promise is waited for. It must be plain data. */
  evaluate(expression: string): Promise<unknown>;
  until(expression: string, patience?: Patience): Promise<unknown>;
  /** A real press of the mouse on the middle of the first element that fits. */
  click(selector: string): Promise<void>;
  /** Presses into the field and types, after what it held. */
  fill(selector: string, text: string): Promise<void>;
  collectGarbage(): Promise<void>;
}

interface Target {
  type: string;
  url: string;
  webSocketDebuggerUrl: string;
}

const belongsTo = (name: PageName, url: string) => url.includes('/hud/') === (name === 'pill');

function isTargets(value: unknown): value is Target[] {
  return Array.isArray(value) && value.every((target) => typeof target?.url === 'string');
}

interface Reply {
  id?: number;
  error?: { message: string };
  result?: { result?: { value?: unknown }; exceptionDetails?: { text: string; exception?: { description?: string } } };
}

type Ask = (method: string, params?: object) => Promise<unknown>;

async function connect(port: number, name: PageName): Promise<Ask> {
  const answer = await fetch(`http://127.0.0.1:${port}/json/list`);
  const targets: unknown = await answer.json();
  const target = isTargets(targets) && targets.find(({ type, url }) => type === 'page' && belongsTo(name, url));
  if (!target) throw new Error(`there is no ${name} page`);

  const socket = new WebSocket(target.webSocketDebuggerUrl);
  const waiting = new Map<number, { resolve(value: unknown): void; reject(failure: Error): void }>();
  let count = 0;
  await new Promise<void>((resolve, reject) => {
    socket.onopen = () => resolve();
    socket.onclose = () => {
      const failure = new Error(`the ${name} page is gone`);
      reject(failure);
      for (const { reject: refuse } of waiting.values()) refuse(failure);
    };
  });
  socket.onmessage = ({ data }) => {
    const reply: Reply = JSON.parse(String(data));
    const asked = waiting.get(reply.id ?? 0);
    if (!asked) return;
    waiting.delete(reply.id ?? 0);
    const details = reply.result?.exceptionDetails;
    const failure = reply.error?.message ?? details?.exception?.description ?? details?.text;
    if (failure) asked.reject(new Error(failure));
    else asked.resolve(reply.result?.result?.value);
  };

  return (method, params = {}) => {
    if (socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error(`the ${name} page is gone`));
    const id = ++count;
    const answered = new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    socket.send(JSON.stringify({ id, method, params }));
    return answered;
  };
}

/** Where a place on the page lies on the screen. The pill's may be seen through a smaller window, at its bottom centre. */
const PLACES: Record<PageName, string> = {
  main: '[screenX + across * (outerWidth / innerWidth), screenY + down * (outerWidth / innerWidth)]',
  pill: '[screenX + outerWidth / 2 + across - innerWidth / 2, screenY + outerHeight + down - innerHeight]',
};

export function openPage(name: PageName, port: number, input: Input): Page {
  let connection: ReturnType<typeof connect> | undefined;

  const ask: Ask = async (method, params) => {
    connection ??= connect(port, name);
    try {
      return await (await connection)(method, params);
    } catch (failure) {
      connection = undefined;
      throw failure;
    }
  };
  const evaluate = (expression: string) =>
    ask('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });

  const untilTrue = (expression: string, patience?: Patience) =>
    until(`this in the ${name} page: ${expression}`, () => evaluate(expression), patience);

  async function click(selector: string): Promise<void> {
    const find = `(() => {
      const element = document.querySelector(${JSON.stringify(selector)});
      const box = element?.getBoundingClientRect();
      if (document.hidden || !box?.width || !box.height) return null;
      element.scrollIntoView({ block: 'nearest' });
      const { x, y, width, height } = element.getBoundingClientRect();
      const [across, down] = [x + width / 2, y + height / 2];
      // Of a card that still unfolds, not all can be seen yet.
      if (document.elementFromPoint(across, down) === document.body) return null;
      return ${PLACES[name]};
    })()`;
    let last = '';
    const place = await until(`${selector} to stand still in the ${name} page`, async () => {
      const found = await evaluate(find);
      const isStill = JSON.stringify(found) === last;
      last = JSON.stringify(found);
      return isStill && Array.isArray(found) && found;
    });
    await input.click(Number(place[0]), Number(place[1]));
  }

  return {
    evaluate,
    until: untilTrue,
    click,
    async fill(selector, text) {
      await click(selector);
      await untilTrue(`document.activeElement === document.querySelector(${JSON.stringify(selector)})`);
      await input.type(text);
    },
    async collectGarbage() {
      await ask('HeapProfiler.collectGarbage');
    },
  };
}

export function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      server.close(() => resolve(typeof address === 'object' && address ? address.port : 0));
    });
  });
}
