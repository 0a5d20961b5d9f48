/*
 * Gives tests an HTTP server inside their own process. Each request is read to its end, kept in
 * `seen` and then handed to the test's `answer`, which may also leave it open. The caller has to
 * call `close` when done.
 */
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';

export interface SeenRequest {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

type Answer = (seen: SeenRequest, response: ServerResponse, request: IncomingMessage) => void;

/** For tests: a real HTTP server on the loopback address that answers as told and keeps what it was asked. */
export async function startLoopback(answer: Answer) {
  const seen: SeenRequest[] = [];
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    try {
      for await (const chunk of request) chunks.push(chunk);
    } catch {
      // A request broken off while it was being sent is neither kept nor answered.
      return;
    }
    const one = {
      method: request.method ?? '',
      url: request.url ?? '',
      headers: request.headers,
      body: Buffer.concat(chunks),
    };
    seen.push(one);
    answer(one, response, request);
  });
  // Port 0 lets the system pick a free one, known only after listening has begun.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : undefined;
  return {
    base: `http://127.0.0.1:${port}`,
    seen,
    async close() {
      // `close` waits for open connections, so a request left unanswered would hold it up forever.
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}

export function sendJson(response: ServerResponse, body: unknown, status = 200, headers: Record<string, string> = {}) {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}
