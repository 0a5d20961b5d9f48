import { startFrame } from './frame';
import { type Letter, PORT_OFFER } from './port';

/** Put in front of the script by the window host, with the numbers of its two signals. */
declare const WINDOW_HOST: { overlay: boolean; signals: { part: number; message: number } };
declare const qt: {
  webChannelTransport: { send(text: string): void; onmessage: ((event: { data: string }) => void) | null };
};

// The message kinds of the engine's channel.
const SIGNAL = 1;
const CALL = 6;
const SUBSCRIBE = 7;

/** The channel carries text only. More bytes than this are fetched by the host, which takes a moment but no encoding. */
const LARGE = 32 * 1024;

const channel = qt.webChannelTransport;
let calls = 0;

function call(method: string, ...args: unknown[]): void {
  calls += 1;
  channel.send(JSON.stringify({ type: CALL, id: calls, object: 'host', method, args }));
}

function toBase64(bytes: Uint8Array): string {
  let text = '';
  // More arguments than this overflow the stack.
  for (let at = 0; at < bytes.length; at += 32_768) {
    text += String.fromCharCode.apply(null, bytes.subarray(at, at + 32_768) as unknown as number[]);
  }
  return btoa(text);
}

function fromBase64(base64: string): Uint8Array {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
  return bytes;
}

function join(parts: Uint8Array[]): Uint8Array | null {
  if (parts.length < 2) return parts[0] ?? null;
  const all = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

const kept = new Map<number, ArrayBuffer>();
// The host runs this in the isolated world. It keeps the messages behind this one waiting.
Object.defineProperty(globalThis, 'takeBytes', {
  value(key: number) {
    const bytes = kept.get(key);
    kept.delete(key);
    return bytes;
  },
});

const { port1: port, port2: offered } = new MessageChannel();
port.onmessage = ({ data: [text, bytes] }: MessageEvent<Letter>) => {
  if (!bytes || bytes.length < LARGE) {
    call('post', text, bytes ? toBase64(bytes) : '');
    return;
  }
  kept.set(calls, bytes.buffer as ArrayBuffer);
  call('postLarge', text, calls);
};

let parts: Uint8Array[] = [];
channel.onmessage = ({ data }) => {
  const message: { type: number; signal: number; args: string[] } = JSON.parse(data);
  if (message.type !== SIGNAL) return;
  const [first = '', second = ''] = message.args;
  if (message.signal === WINDOW_HOST.signals.part) {
    parts.push(fromBase64(first));
    return;
  }
  if (second) parts.push(fromBase64(second));
  const bytes = join(parts);
  parts = [];
  port.postMessage([first, bytes] satisfies Letter, bytes ? [bytes.buffer] : []);
};
for (const signal of Object.values(WINDOW_HOST.signals)) {
  channel.send(JSON.stringify({ type: SUBSCRIBE, object: 'host', signal }));
}

window.postMessage(PORT_OFFER, '*', [offered]);
// The wheel would zoom the page.
window.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { capture: true, passive: false });
if (!WINDOW_HOST.overlay) startFrame((edges) => call('drag', edges));
