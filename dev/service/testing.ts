/*
 * Starts real services for tests and talks to them over HTTP, and makes the recordings that the
 * tests send. startService puts each service into a shared list, which the hook from
 * endServicesAfterEach empties and closes after each test. signedIn builds on startService by
 * signing up one person and binding the token to a second caller.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { afterEach } from 'vitest';
import { SPEECH } from '../desktop/sound';
import { createService, type RunningService, type ServiceOptions } from './service';

/** True, with a word on why, when this computer cannot make and hear the tests' speech. */
export function cannotHear(): boolean {
  // The tool's name travels as $0 instead of being pasted into the script, so the shell never
  // parses it as code.
  const found = (tool: string) => spawnSync('sh', ['-c', 'command -v "$0"', tool]).status === 0;
  const ready = existsSync(SPEECH) && ['ffmpeg', 'pocketsphinx_continuous', 'espeak-ng'].every(found);
  if (!ready)
    console.warn('Skipped: hearing and speaking need ffmpeg, pocketsphinx, pocketsphinx-testdata and espeak-ng.');
  return !ready;
}

/**
 * Takes empty output as the sign of failure and throws what ffmpeg wrote to its error stream.
 */
function webm(...input: string[]): Buffer {
  const { stdout, stderr } = spawnSync('ffmpeg', ['-v', 'error', ...input, '-c:a', 'libopus', '-f', 'webm', '-']);
  if (stdout.length === 0) throw new Error(stderr.toString());
  return stdout;
}

/** A person saying "go forward ten meters", as the program's own recorder would store it. */
export const goForward = () => webm('-f', 's16le', '-ar', '16000', '-ac', '1', '-i', SPEECH);
/**
 * One second of generated silence, which needs no sample file.
 */
export const silence = () => webm('-f', 'lavfi', '-i', 'anullsrc=r=48000', '-t', '1');

/**
 * Builds the upload form with the sound under "audio"; other fields follow as text.
 */
export function recording(bytes: Uint8Array, fields: Record<string, string> = {}): FormData {
  const form = new FormData();
  form.append('audio', new File([new Uint8Array(bytes)], 'clip.webm', { type: 'audio/webm' }));
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  return form;
}

/**
 * If several bodies are given, json wins over form, and form over raw. A json of null is still
 * sent, as the text "null".
 */
export interface Call {
  token?: string | null;
  json?: unknown;
  form?: FormData;
  raw?: Uint8Array;
  headers?: Record<string, string>;
}

export interface Answer {
  status: number;
  headers: Headers;
  bytes: Buffer;
  /** The answer's JSON, or null. */
  body: ReturnType<typeof JSON.parse>;
}

type Caller = (method: string, where: string, call?: Call) => Promise<Answer>;

const running: RunningService[] = [];

/** Ends every service that a test of this file started. */
export function endServicesAfterEach() {
  afterEach(async () => {
    // splice(0) empties the list while handing it over, so the next test does not close the same
    // services again.
    await Promise.all(running.splice(0).map((service) => service.close()));
  });
}

export const ada = { email: 'ada@example.org', password: 'correct horse' };

export async function startService(options: ServiceOptions = {}): Promise<{ service: RunningService; call: Caller }> {
  // Port 0 lets services run side by side without colliding, unless the options name a port.
  const service = await createService({ port: 0, ...options });
  running.push(service);

  const call: Caller = async (method, where, { token, json, form, raw, headers } = {}) => {
    // A content type is set only for JSON; for a form, fetch must write its own, because it holds
    // the boundary between the parts.
    const answer = await fetch(service.url + where, {
      method,
      body: json === undefined ? (form ?? (raw && new Uint8Array(raw))) : JSON.stringify(json),
      headers: {
        ...(json === undefined ? {} : { 'content-type': 'application/json' }),
        ...(token ? { authorization: `Bearer ${token}` } : {}),
        'x-murvo-device': 'test-device',
        ...headers,
      },
    });
    // A response body can be read only once, so the JSON below is parsed from these bytes.
    const bytes = Buffer.from(await answer.arrayBuffer());
    const isJson = answer.headers.get('content-type')?.startsWith('application/json');
    return {
      status: answer.status,
      headers: answer.headers,
      bytes,
      body: isJson ? JSON.parse(bytes.toString()) : null,
    };
  };

  return { service, call };
}

interface SignedIn {
  service: RunningService;
  /** Asks as a stranger. */
  call: Caller;
  /** Asks with the person's token. */
  ask: Caller;
  token: string;
}

/** A service with somebody signed in. */
export async function signedIn(options: ServiceOptions = {}): Promise<SignedIn> {
  const { service, call } = await startService(options);
  const token: string = (await call('POST', '/auth/signup', { json: ada })).body.access_token;
  // The call's own options come last, so a test can pass another token, or null to send none.
  const ask: Caller = (method, where, options) => call(method, where, { token, ...options });
  return { service, call, ask, token };
}
