import { once } from 'node:events';
import path from 'node:path';
import { serve } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type Context, Hono } from 'hono';
import { type Accounts, createAccounts } from './accounts';
import { createAgents } from './agents';
import { createBlobs } from './blobs';
import type { Env, Service } from './context';
import { type Control, createControl, type Script } from './control';
import { controlRoutes } from './control-routes';
import { createEar, type Ear } from './hearing';
import { parseForm, Refusal } from './input';
import { createLostAnswers } from './lost-answers';
import { createMailbox, type Mailbox } from './mailbox';
import { accountRoutes } from './routes/account';
import { agentsRoutes } from './routes/agents';
import { authRoutes } from './routes/auth';
import { callsRoutes } from './routes/calls';
import { dictationRoutes } from './routes/dictation';
import { figuresRoutes } from './routes/figures';
import { journalRoutes } from './routes/journal';
import { liveRoutes } from './routes/live';
import { localRoutes } from './routes/local';
import { modelRoutes } from './routes/models';
import { notesRoutes } from './routes/notes';
import { peopleRoutes } from './routes/people';
import { personaRoutes } from './routes/persona';
import { supportRoutes } from './routes/support';
import { traitsRoutes } from './routes/traits';
import { voiceRoutes } from './routes/voice';
import { wordsRoutes } from './routes/words';
import { writingRoutes } from './routes/writing';
import { openState } from './state';

export interface ServiceOptions {
  /** Where accounts and all they hold are kept; none keeps them in memory. */
  dataFile?: string;
  /** 0 lets the system choose. */
  port?: number;
  ear?: Ear;
  /** How old a token gets before an answer brings its successor; Infinity for never. */
  renewAfterMs?: number;
  /** Serves the control interface under /control/, for tests in another process. */
  controlOverHttp?: boolean;
  log?(line: string): void;
}

/**
 * These need only the Service; the three route sets that also share the agents are registered
 * separately after them.
 */
const ROUTES = [
  authRoutes,
  accountRoutes,
  writingRoutes,
  journalRoutes,
  wordsRoutes,
  peopleRoutes,
  notesRoutes,
  figuresRoutes,
  personaRoutes,
  traitsRoutes,
  voiceRoutes,
  supportRoutes,
  localRoutes,
  modelRoutes,
  callsRoutes,
];

const ACCOUNT_PAGE = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Murvo</title>
<body style="font: 18px/1.5 sans-serif; max-width: 32em; margin: 4em auto; padding: 0 1em">
<h1>Murvo</h1><p>This small Murvo service runs on your own computer and has no account pages.
Your name, your data and the deletion of your account are in the program’s settings.</p></body></html>`;

/**
 * Decimal, so that the refusal shows round figures: 4 * MEGABYTE reads "4 MB", and 100,000 bytes
 * reads "0.1 MB".
 */
const MEGABYTE = 1_000_000;

/** The most bytes a request may bring; anything else is text. */
const SIZE_LIMITS: [RegExp, number][] = [
  [/^\/v1\/(dictate$|live\/|agents\/.*\/turns$|voice\/enroll$|calls\/|account\/import$)/, 100 * MEGABYTE],
  // Its own check tells the person the limit of the file.
  [/^\/v1\/support\/attachments$/, 120 * MEGABYTE],
  [/^\/v1\//, 4 * MEGABYTE],
  [/^\//, 100_000],
];

/**
 * Consumes the raw Node stream, which can be read only once, so handlers take the body from the
 * context instead.
 */
async function readBody(c: Context<Env>): Promise<Buffer> {
  // The first match wins, so narrow patterns must stand before wide ones: /v1/live/x gets 100 MB,
  // /v1/notes 4 MB, /auth/signup 100,000 bytes.
  const limit = SIZE_LIMITS.find(([pattern]) => pattern.test(c.req.path))?.[1] ?? 0;
  const chunks: Buffer[] = [];
  let size = 0;
  // Read to the end in any case: a client still sending would see a lost connection instead of the refusal.
  for await (const chunk of c.env.incoming) {
    size += chunk.length;
    // Past the limit, chunks are counted but no longer kept, so an oversized upload holds at most
    // the limit in memory.
    if (size <= limit) chunks.push(chunk);
  }
  if (size > limit) throw new Refusal(413, `This is too large: at most ${limit / MEGABYTE} MB.`);
  return Buffer.concat(chunks);
}

/**
 * Drops the connection without an answer; the returned marker tells the Node adapter to write
 * nothing itself.
 */
async function cut(c: Context<Env>) {
  c.env.incoming.socket.destroy();
  return RESPONSE_ALREADY_SENT;
}

/**
 * Keeps the client waiting until the connection closes. With "body" it gets the headers and a lone
 * opening brace, otherwise nothing at all.
 */
async function hang(c: Context<Env>, script: Script) {
  if (script.hang === 'body') {
    c.env.outgoing.writeHead(script.status ?? 200, { 'content-type': 'application/json' });
    c.env.outgoing.write('{');
  }
  // On a response already destroyed, "close" may have fired before, and waiting for it would never
  // end.
  if (!c.env.outgoing.destroyed) await once(c.env.outgoing, 'close');
  return RESPONSE_ALREADY_SENT;
}

/**
 * A string goes out as text and anything else as JSON, unless the script's own content-type
 * replaces that. A 204 must have a null body, or the Response constructor throws.
 */
function scripted({ status = 200, body, headers }: Script) {
  if (body === undefined || status === 204) return new Response(null, { status, headers });
  const [type, text] = typeof body === 'string' ? ['text/plain', body] : ['application/json', JSON.stringify(body)];
  return new Response(text, { status, headers: { 'content-type': type, ...headers } });
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * "Bearer abc" gives "abc"; a missing header or another scheme gives undefined.
 */
const tokenOf = (c: Context<Env>) => /^Bearer (.+)$/.exec(c.req.header('authorization') ?? '')?.[1];

export interface RunningService {
  url: string;
  port: number;
  control: Control;
  accounts: Accounts;
  mailbox: Mailbox;
  /** Loads the recogniser's model before the first recording comes. */
  warm(): void;
  close(): Promise<void>;
}

/** The Murvo service in small, for this computer alone. */
export async function createService(options: ServiceOptions = {}): Promise<RunningService> {
  // The default renewal age is seven days, 604,800,000 ms.
  const { dataFile, port = 8787, renewAfterMs = 7 * 24 * 3_600_000, log = () => {} } = options;
  const stateFile = openState(dataFile, log);
  // Mail and blobs live beside the data file: /x/state.json leads to /x/mail.txt and /x/files.
  // Without a data file both get no path.
  const mailbox = createMailbox(dataFile && path.join(path.dirname(dataFile), 'mail.txt'));
  const accounts = createAccounts(stateFile.state, stateFile.changed, mailbox, renewAfterMs);
  const control = createControl();
  const ear = options.ear ?? createEar();
  const app = new Hono<Env>();
  const blobs = createBlobs(dataFile && path.join(path.dirname(dataFile), 'files'));
  const service: Service = { app, accounts, ear, blobs, changed: stateFile.changed, answerOnce: createLostAnswers() };

  app.onError((error, c) => {
    if (error instanceof Refusal) return Response.json({ detail: error.detail }, { status: error.status });
    // The client left before its body was complete, so nobody is there to answer and it is not
    // logged as a failure.
    if (c.env.incoming.destroyed && !c.env.incoming.complete) return RESPONSE_ALREADY_SENT;
    log(`${c.req.method} ${c.req.path} failed: ${error.stack ?? error.message}`);
    return Response.json({ detail: 'The service failed.' }, { status: 500 });
  });
  app.notFound(() => Response.json({ detail: 'Not Found' }, { status: 404 }));

  // Stands before the recording middleware, so requests answered here are neither recorded nor
  // scripted.
  if (options.controlOverHttp) controlRoutes(app, { control, accounts, mailbox });

  app.use(async (c, next) => {
    const url = new URL(c.req.url);
    const request = control.begin(c.req.method, url, c.req.raw.headers);
    const script = control.next(c.req.method, url.pathname);
    // Checked before the body is read, whereas "after" below cuts only once the whole request has
    // been taken in.
    if (script?.cut === 'before') return cut(c);
    const body = await readBody(c);
    c.set('body', body);
    c.set('form', await parseForm(c.req.header('content-type') ?? '', body));
    await control.taken(request, body, c.get('form'));
    if (script?.delayMs) await pause(script.delayMs);
    if (script?.cut === 'after') return cut(c);
    if (script?.hang) return hang(c, script);
    // A script with a status or a body replaces the real routes; one with only a delay still lets
    // them run.
    if (script && (script.status !== undefined || script.body !== undefined)) c.res = scripted(script);
    else await next();
    // The routes have done their work by now, so the client loses the answer while its effects
    // stay.
    if (script?.cut === 'answered') {
      // Hono copies the headers of a response already set onto its successor, so the old one is
      // cleared first.
      c.res = undefined;
      c.res = await cut(c);
      return;
    }
    // Errors thrown by later handlers have already become responses here, so their status is
    // recorded too. Requests cut or left hanging return earlier and get none.
    request.status = c.res.status;
  });

  // Outside /v1/, so this and the account page need no token.
  app.get('/healthz', (c) => c.json({ status: 'ok' }));
  // The program opens this address in the browser.
  app.get('/account', (c) => c.html(ACCOUNT_PAGE));

  app.use('/v1/*', async (c, next) => {
    const token = tokenOf(c);
    const account = token && accounts.byToken(token);
    if (!account) throw new Refusal(401, 'Sign in again.');
    c.set('account', account);
    await next();
    // Only a successful answer brings a successor token; a refusal or a failure leaves the client
    // with the one it has.
    const renewed = c.res.ok ? accounts.renewed(token) : undefined;
    if (renewed) c.header('X-Murvo-Session', renewed);
  });

  // Must follow the token check above, or a /v1/ route would answer before an account is set.
  for (const routes of ROUTES) routes(service);
  const agents = createAgents(service);
  for (const routes of [dictationRoutes, liveRoutes, agentsRoutes]) routes(service, agents);

  // A busy computer tells a client too late that an idle connection ends, and its next request would be lost.
  const serverOptions = { keepAliveTimeout: 60_000 };
  const server = serve({ fetch: app.fetch, hostname: '127.0.0.1', port, serverOptions });
  // Rejects if the server reports an error first, such as a port in use, so createService fails
  // instead of returning a dead service.
  await once(server, 'listening');
  // With port 0 the real port is known only once the server listens.
  const address = server.address();
  const boundPort = typeof address === 'object' && address ? address.port : port;

  return {
    url: `http://127.0.0.1:${boundPort}`,
    port: boundPort,
    control,
    accounts,
    mailbox,
    warm: ear.warm,
    async close() {
      // Stops new connections first, then ends the open ones, including those left hanging. The
      // flush comes last because the save timer does not keep the process alive, and a change
      // still waiting for it could be lost.
      server.close();
      if ('closeAllConnections' in server) server.closeAllConnections();
      ear.close();
      await stateFile.flush();
    },
  };
}
