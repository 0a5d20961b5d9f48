import { createHash } from 'node:crypto';

export interface Part {
  name: string;
  /** The text of a plain field; a file has name, type and digest instead. */
  text?: string;
  file?: string;
  type?: string;
  size: number;
  sha256: string;
}

export interface RecordedRequest {
  number: number;
  at: string;
  method: string;
  path: string;
  query: string;
  headers: Record<string, string>;
  size: number;
  /** Equal for the same bytes: shows a recording that was sent twice. */
  sha256: string;
  json?: unknown;
  parts?: Part[];
  /** The answer's status; none while it runs, or when it was cut or never answered. */
  status?: number;
}

/** What the next fitting request gets. Without `status` or `body` the service does its work as always. */
export interface Script {
  method?: string;
  /** In it, `*` stands for anything. */
  path: string;
  /** How many requests it holds for; 1 when missing, 0 for all. */
  times?: number;
  delayMs?: number;
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /**
   * Cuts the connection: `before` reading the request's data, `after` reading them,
   * or `answered`: when the work is done and only the answer is lost.
   */
  cut?: 'before' | 'after' | 'answered';
  /** Never answers, or sends the headers and then nothing. */
  hang?: 'request' | 'body';
}

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

function readParts(form: FormData): Promise<Part[]> {
  const parts = [...form].map(async ([name, value]): Promise<Part> => {
    if (typeof value === 'string') {
      const bytes = Buffer.from(value);
      return { name, text: value, size: bytes.length, sha256: sha256(bytes) };
    }
    const bytes = new Uint8Array(await value.arrayBuffer());
    return { name, file: value.name, type: value.type, size: bytes.length, sha256: sha256(bytes) };
  });
  return Promise.all(parts);
}

function readJson(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString('utf8'));
  } catch {
    return undefined;
  }
}

function fits(script: Script, method: string, path: string): boolean {
  const pattern = script.path.split('*').map((part) => part.replace(/[.?+$()[\]{}|\\^]/g, '\\$&'));
  return (!script.method || script.method === method) && new RegExp(`^${pattern.join('.*')}$`).test(path);
}

export type Control = ReturnType<typeof createControl>;

/** Steers the service for tests and remembers what it was asked. */
export function createControl() {
  const scripts: { script: Script; left: number }[] = [];
  const requests: RecordedRequest[] = [];
  const waiting = new Set<() => void>();
  let count = 0;

  function next(method: string, path: string): Script | undefined {
    const found = scripts.find(({ script }) => fits(script, method, path));
    if (!found) return undefined;
    found.left -= 1;
    if (found.left === 0) scripts.splice(scripts.indexOf(found), 1);
    return found.script;
  }

  function begin(method: string, url: URL, headers: Headers): RecordedRequest {
    const request: RecordedRequest = {
      number: ++count,
      at: new Date().toISOString(),
      method,
      path: url.pathname,
      query: url.search.slice(1),
      headers: Object.fromEntries(headers),
      size: 0,
      sha256: '',
    };
    requests.push(request);
    if (requests.length > 5000) requests.shift();
    return request;
  }

  async function taken(request: RecordedRequest, body: Buffer, form: FormData | undefined) {
    request.size = body.length;
    request.sha256 = sha256(body);
    if (form) request.parts = await readParts(form);
    else if (request.headers['content-type']?.startsWith('application/json')) request.json = readJson(body);
    for (const look of waiting) look();
  }

  const find = (path: string, method?: string) =>
    requests.filter((request) => fits({ path, method }, request.method, request.path));

  /** Waits until so many fitting requests have been taken in whole. */
  function waitFor(path: string, { method, times = 1, timeoutMs = 10_000 }: WaitOptions = {}) {
    return new Promise<RecordedRequest[]>((resolve, reject) => {
      const look = () => {
        const found = find(path, method).filter((request) => request.sha256);
        if (found.length < times) return;
        clearTimeout(timer);
        waiting.delete(look);
        resolve(found);
      };
      const timer = setTimeout(() => {
        waiting.delete(look);
        reject(new Error(`${find(path, method).length} of ${times} requests for ${path} within ${timeoutMs} ms`));
      }, timeoutMs);
      waiting.add(look);
      look();
    });
  }

  return {
    requests,
    find,
    waitFor,
    /** Scripts for the same path are used up in the order given. */
    script(...added: Script[]) {
      for (const script of added) scripts.push({ script, left: script.times ?? 1 });
    },
    reset() {
      scripts.length = 0;
      requests.length = 0;
    },
    next,
    begin,
    taken,
  };
}

export interface WaitOptions {
  method?: string;
  times?: number;
  timeoutMs?: number;
}
