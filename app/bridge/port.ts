import { type Place, pack, unpack } from '../shared/page-wire';
import { followColours } from './colours';

/** Put in front of the script by the window host: the texts that the window was made with. */
declare const WINDOW_ARGUMENTS: readonly string[];

/** JSON and the bytes that belong into it: both halves of the channel speak in these. */
export type Letter = [text: string, bytes: Uint8Array | null];

/** The isolated script offers its end of the channel under this name. */
export const PORT_OFFER = 'murvo-port';

interface FromProgram {
  push?: string;
  id?: number;
  payload?: unknown;
  places?: Place[];
  error?: string;
}

interface Waiting {
  resolve(value: unknown): void;
  reject(reason: Error): void;
}

export interface PagePort {
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  send(channel: string, payload?: unknown): void;
  on(push: string, callback: (payload: unknown) => void): void;
  /** "transparent" for the window argument "--murvo-window=transparent". */
  argument(name: string): string | undefined;
}

function letter(channel: string, payload: unknown, id?: number): Letter {
  const { value, places, bytes } = pack(payload);
  const text = JSON.stringify({ channel, id, payload: value, places: places.length > 0 ? places : undefined });
  if (bytes.length === 0) return [text, null];
  const all = new Uint8Array(bytes.reduce((length, run) => length + run.length, 0));
  let at = 0;
  for (const run of bytes) {
    all.set(run, at);
    at += run.length;
  }
  return [text, all];
}

/** Call it before the page's first script runs: whoever listens first gets the channel. */
export function connectPort(): PagePort {
  const waiting = new Map<number, Waiting>();
  const callbacks = new Map<string, ((payload: unknown) => void)[]>();
  const early: Letter[] = [];
  let port: MessagePort | null = null;
  let lastId = 0;

  function post(out: Letter): void {
    if (port) port.postMessage(out, out[1] ? [out[1].buffer] : []);
    else early.push(out);
  }

  function receive({ data }: MessageEvent<Letter>): void {
    const [text, bytes] = data;
    const message: FromProgram = JSON.parse(text);
    const payload = message.places && bytes ? unpack(message.payload, message.places, bytes) : message.payload;
    if (message.push !== undefined) {
      for (const callback of callbacks.get(message.push) ?? []) {
        try {
          callback(payload);
        } catch (failure) {
          // A drawing that fails must not keep the recorder from hearing that the key is up.
          reportError(failure);
        }
      }
      return;
    }
    const asked = message.id === undefined ? undefined : waiting.get(message.id);
    if (!asked || message.id === undefined) return;
    waiting.delete(message.id);
    if (message.error === undefined) asked.resolve(payload);
    else asked.reject(new Error(message.error));
  }

  const accept = (event: MessageEvent): void => {
    if (event.data !== PORT_OFFER || event.source !== window) return;
    event.stopImmediatePropagation();
    window.removeEventListener('message', accept, true);
    port = event.ports[0] ?? null;
    if (!port) return;
    port.onmessage = receive;
    for (const out of early.splice(0)) post(out);
  };
  window.addEventListener('message', accept, true);

  const on: PagePort['on'] = (push, callback) => {
    callbacks.set(push, [...(callbacks.get(push) ?? []), callback]);
  };
  followColours((callback) => on('colour-scheme', (dark) => callback(dark === true)));

  return {
    invoke(channel, payload) {
      return new Promise((resolve, reject) => {
        lastId += 1;
        const out = letter(channel, payload, lastId);
        waiting.set(lastId, { resolve, reject });
        post(out);
      });
    },
    send: (channel, payload) => post(letter(channel, payload)),
    on,
    argument(name) {
      const prefix = `--${name}=`;
      return WINDOW_ARGUMENTS.find((text) => text.startsWith(prefix))?.slice(prefix.length);
    },
  };
}
