import { once } from 'node:events';
import path from 'node:path';
import { serve } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type Context, Hono } from 'hono';
import { createAccounts } from './accounts';
import type { Env, Service } from './context';
import { createControl, type Script } from './control';
import { controlRoutes } from './control-routes';
import { createEar, type Ear } from './hearing';
import { Refusal } from './input';
import { createMailbox } from './mailbox';
import { accountRoutes } from './routes/account';
import { authRoutes } from './routes/auth';
import { dictationRoutes } from './routes/dictation';
import { openState } from './state';

export interface ServiceOptions {
  /** Where accounts and all they hold are kept; none keeps them in memory. */
  dataFile?: string;
  /** 0 lets the system choose. */
  port?: number;
  ear?: Ear;
  /** Serves the control interface under /control/, for tests in another process. */
  controlOverHttp?: boolean;
  log?(line: string): void;
}

const MEGABYTE = 1_000_000;

/** The most bytes a request may bring; anything else is text. */
const SIZE_LIMITS: [RegExp, number][] = [
  [/^\/v1\/dictate$/, 100 * MEGABYTE],
  [/^\/v1\//, 4 * MEGABYTE],
  [/^\//, 100_000],
];

async function readBody(c: Context<Env>): Promise<Buffer> {
  const limit = SIZE_LIMITS.find(([pattern]) => pattern.test(c.req.path))?.[1] ?? 0;
  const chunks: Buffer[] = [];
  let size = 0;
  // Read to the end in any case: a client still sending would see a lost connection instead of the refusal.
  for await (const chunk of c.env.incoming) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk);
  }
  if (size > limit) throw new Refusal(413, `This is too large: at most ${limit / MEGABYTE} MB.`);
  return Buffer.concat(chunks);
}

async function cut(c: Context<Env>) {
  c.env.incoming.socket.destroy();
  return RESPONSE_ALREADY_SENT;
}

async function hang(c: Context<Env>, script: Script) {
  if (script.hang === 'body') {
    c.env.outgoing.writeHead(script.status ?? 200, { 'content-type': 'application/json' });
    c.env.outgoing.write('{');
  }
  if (!c.env.outgoing.destroyed) await once(c.env.outgoing, 'close');
  return RESPONSE_ALREADY_SENT;
}

function scripted({ status = 200, body, headers }: Script) {
  const empty = body === undefined || status === 204;
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  const type = typeof body === 'string' ? 'text/plain' : 'application/json';
  return new Response(empty ? null : text, { status, headers: { 'content-type': type, ...headers } });
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const tokenOf = (c: Context<Env>) => /^Bearer (.+)$/.exec(c.req.header('authorization') ?? '')?.[1];

export type RunningService = Awaited<ReturnType<typeof createService>>;

/** The Murvo service in small, for this computer alone. */
export async function createService(options: ServiceOptions = {}) {
  const { dataFile, port = 8787, log = () => {} } = options;
  const stateFile = openState(dataFile, log);
  const mailbox = createMailbox(dataFile && path.join(path.dirname(dataFile), 'mail.txt'));
  const accounts = createAccounts(stateFile.state, stateFile.changed, mailbox);
  const control = createControl();
  const ear = options.ear ?? createEar();
  const app = new Hono<Env>();
  const service: Service = { app, accounts, ear, mailbox, changed: stateFile.changed, log };

  app.onError((error, c) => {
    if (error instanceof Refusal) return Response.json({ detail: error.detail }, { status: error.status });
    if (c.env.incoming.destroyed && !c.env.incoming.complete) return RESPONSE_ALREADY_SENT;
    log(`${c.req.method} ${c.req.path} failed: ${error.stack ?? error.message}`);
    return Response.json({ detail: 'The service failed.' }, { status: 500 });
  });
  app.notFound(() => Response.json({ detail: 'Not Found' }, { status: 404 }));

  if (options.controlOverHttp) controlRoutes(app, { control, accounts, mailbox });

  app.use(async (c, next) => {
    const url = new URL(c.req.url);
    const request = control.begin(c.req.method, url, c.req.raw.headers);
    const script = control.next(c.req.method, url.pathname);
    if (script?.cut === 'before') return cut(c);
    const body = await readBody(c);
    c.set('body', body);
    await control.taken(request, body);
    if (script?.delayMs) await pause(script.delayMs);
    if (script?.cut === 'after') return cut(c);
    if (script?.hang) return hang(c, script);
    if (script && (script.status !== undefined || script.body !== undefined)) c.res = scripted(script);
    else await next();
    if (script?.cut === 'answered') {
      c.res = undefined;
      c.res = await cut(c);
      return;
    }
    request.status = c.res.status;
  });

  app.get('/healthz', (c) => c.json({ status: 'ok' }));

  app.use('/v1/*', async (c, next) => {
    const token = tokenOf(c);
    const account = token && accounts.byToken(token);
    if (!account) throw new Refusal(401, 'Sign in again.');
    c.set('account', account);
    await next();
    const renewed = c.res.ok ? accounts.renewed(token) : undefined;
    if (renewed) c.header('X-Murvo-Session', renewed);
  });

  authRoutes(service);
  accountRoutes(service);
  dictationRoutes(service);

  const server = serve({ fetch: app.fetch, hostname: '127.0.0.1', port });
  await once(server, 'listening');
  const address = server.address();
  const boundPort = typeof address === 'object' && address ? address.port : port;

  return {
    url: `http://127.0.0.1:${boundPort}`,
    port: boundPort,
    control,
    accounts,
    mailbox,
    /** Loads the recogniser's model before the first recording comes. */
    warm: ear.warm,
    async close() {
      server.close();
      if ('closeAllConnections' in server) server.closeAllConnections();
      ear.close();
      await stateFile.flush();
    },
  };
}
