import type { Logger } from '../core/logger';
import type { SchemeName, SchemeRequest, SchemeResponse, Schemes } from './contract';
import type { Host, Told } from './host';

export const SCHEMES: readonly SchemeName[] = ['murvo-att', 'murvo-file'];

/** Of one message to the host; the rest of a large piece follows in the next. */
const PIECE = 256 * 1024;

/** Lets a piece through each time the page has read most of the last one. */
function createGate() {
  let open = true;
  let pass: () => void = () => {};
  return {
    open() {
      open = true;
      pass();
    },
    async through(): Promise<void> {
      if (!open) await new Promise<void>((resolve) => (pass = resolve));
      open = false;
    },
  };
}

type Headers = Readonly<Record<string, string>>;

const header = (headers: Headers | undefined, name: string) =>
  Object.entries(headers ?? {}).find(([key]) => key.toLowerCase() === name)?.[1];

/** Of the whole thing, also when this is a part of it. 0: not known. */
function wholeLength(headers: Headers | undefined): number {
  const ofRange = /\/(\d+)\s*$/.exec(header(headers, 'content-range') ?? '')?.[1];
  return Number(ofRange ?? header(headers, 'content-length') ?? 0) || 0;
}

async function* pieces(body: SchemeResponse['body']): AsyncGenerator<Uint8Array> {
  if (!body) return;
  for await (const chunk of body instanceof Uint8Array ? [body] : body) {
    for (let at = 0; at < chunk.length; at += PIECE) yield chunk.subarray(at, at + PIECE);
  }
}

/** The engine takes what comes for the range it asked for. An answer from the start has to lose its head first. */
async function* without(first: number, body: AsyncGenerator<Uint8Array>): AsyncGenerator<Uint8Array> {
  let left = first;
  for await (const piece of body) {
    if (left < piece.length) yield piece.subarray(left);
    left = Math.max(0, left - piece.length);
  }
}

export function createSchemes(
  host: Pick<Host, 'on' | 'send'>,
  logger: Pick<Logger, 'warn'>,
): Schemes & { forget(): void } {
  type Handler = (request: SchemeRequest) => Promise<SchemeResponse>;
  const handlers = new Map<string, Handler>();
  const running = new Map<number, { abort: AbortController; gate: ReturnType<typeof createGate> }>();

  async function answer(request: number, handler: Handler, asked: SchemeRequest): Promise<void> {
    const { status, headers, body } = await handler(asked);
    if (asked.signal.aborted) return;
    const type = header(headers, 'content-type') ?? 'application/octet-stream';
    host.send({ do: 'schemeAnswer', request, status, type, whole: wholeLength(headers) });
    if (status < 200 || status > 299) return;
    const start = Number(/^bytes=(\d+)-/.exec(asked.headers.range ?? '')?.[1] ?? 0);
    const gate = running.get(request)?.gate;
    for await (const piece of without(status === 206 ? 0 : start, pieces(body))) {
      await gate?.through();
      if (asked.signal.aborted) return;
      host.send({ do: 'schemeData', request }, piece);
    }
    host.send({ do: 'schemeEnd', request });
  }

  async function serve({ request, url, method, headers }: Told): Promise<void> {
    const id = Number(request);
    const handler = handlers.get(String(url).split(':')[0] ?? '');
    if (!handler) {
      host.send({ do: 'schemeAnswer', request: id, status: 404 });
      return;
    }
    const abort = new AbortController();
    running.set(id, { abort, gate: createGate() });
    try {
      await answer(id, handler, {
        url: String(url),
        method: String(method),
        headers: headers as Record<string, string>,
        signal: abort.signal,
      });
    } catch (error) {
      if (!abort.signal.aborted) logger.warn(`an answer to a page broke off: ${String(error)}`);
      // Before the answer has begun the one counts, after it the other.
      host.send({ do: 'schemeAnswer', request: id, status: 502 });
      host.send({ do: 'schemeEnd', request: id, broken: true });
    }
  }

  function stop(request: number): void {
    const found = running.get(request);
    running.delete(request);
    found?.abort.abort();
    found?.gate.open();
  }

  host.on('scheme', (told) => void serve(told));
  host.on('scheme-more', ({ request }) => running.get(Number(request))?.gate.open());
  host.on('scheme-gone', ({ request }) => stop(Number(request)));

  return {
    handle(scheme, handler) {
      handlers.set(scheme, handler);
      return () => {
        if (handlers.get(scheme) === handler) handlers.delete(scheme);
      };
    },
    isHandled: (scheme) => handlers.has(scheme),
    /** The pages that asked died with their host. */
    forget() {
      for (const request of running.keys()) stop(request);
    },
  };
}
