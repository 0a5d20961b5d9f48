// A small client of the D-Bus session bus: what the tray item needs and nothing else.
import type net from 'node:net';
import { openSocket, socketPath } from './dbus-lite-socket';
import { build, bytesNeeded, type Message, NO_REPLY, type Outgoing, parse, TYPE, type Value } from './dbus-lite-wire';

export interface Bus {
  /** The unique name that the bus gave this connection. */
  readonly name: string;
  /**
   * Resolves with the body of the answer. It rejects with a BusError for an error answer, and with
   * a plain Error on timeout or when the connection ends.
   */
  call(message: Outgoing, timeoutMs?: number): Promise<readonly Value[]>;
  signal(message: Outgoing): void;
  reply(call: Message, signature?: string, body?: readonly Value[]): void;
  fail(call: Message, errorName: string, text?: string): void;
  match(rule: string): Promise<readonly Value[]>;
  close(): void;
  /** Answers true when it has answered the call or will do so later. */
  onCall?: ((call: Message) => boolean) | undefined;
  onSignal?: ((signal: Message) => void) | undefined;
  onClose?: (() => void) | undefined;
}

/**
 * The error name is kept apart from the text so that callers can test for it. A body that does not
 * start with a text leaves the name alone as the message.
 */
export class BusError extends Error {
  constructor(
    readonly dbusName: string,
    text: Value,
  ) {
    super(typeof text === 'string' ? `${dbusName}: ${text}` : dbusName);
  }
}

export const BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  iface: 'org.freedesktop.DBus',
} as const;

/**
 * Covers the greeting and Hello together. The timer starts once the socket is open.
 */
const CONNECT_MS = 4000;
const CALL_MS = 5000;
const LINE_END = '\r\n';

/**
 * Stays in the map from sending until the answer, the timeout or the end of the connection,
 * whichever comes first.
 */
interface Waiting {
  resolve(body: readonly Value[]): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)));

export async function connect(options: { address?: string; timeoutMs?: number } = {}): Promise<Bus> {
  const { address = process.env.DBUS_SESSION_BUS_ADDRESS ?? '', timeoutMs = CONNECT_MS } = options;
  const name = socketPath(address);
  if (!name) throw new Error('no session bus address');
  const socket = await openSocket(name).catch(() => {
    throw new Error('the session bus closed the connection');
  });
  return openBus(socket, timeoutMs);
}

function openBus(socket: net.Socket, timeoutMs: number): Promise<Bus> {
  const waiting = new Map<number, Waiting>();
  // Raised before use, so the first message has serial 1 and 0 can stand for "no reply serial" in
  // answered().
  let serial = 0;
  let closed = false;
  let uniqueName = '';

  /** Answers the serial the message went out with. */
  function send(message: Outgoing & { type: number }): number {
    const next = serial + 1;
    // Building may throw on a bad value. The serial moves on only afterwards, so a failed message
    // uses up no number and writes nothing.
    const bytes = build({ ...message, serial: next });
    if (!closed) socket.write(bytes);
    serial = next;
    return next;
  }

  const bus: Bus = {
    // A getter, because the name is filled in when Hello is answered, after this object is made.
    get name() {
      return uniqueName;
    },

    call: (message, callMs = CALL_MS) =>
      new Promise((resolve, reject) => {
        // Throwing inside the executor rejects the promise, so this and errors from build reach
        // the caller as rejections.
        if (closed) throw new Error('the bus is closed');
        const sent = send({ ...message, type: TYPE.CALL });
        const timer = setTimeout(() => {
          // Removed first, so an answer that comes later finds nothing and is ignored.
          waiting.delete(sent);
          reject(new Error(`${message.member || 'call'} was not answered`));
        }, callMs);
        waiting.set(sent, { resolve, reject, timer });
      }),

    signal(message) {
      try {
        send({ ...message, type: TYPE.SIGNAL });
      } catch {
        // Nobody waits for a signal, so there is nobody to tell.
      }
    },

    reply(call, signature = '', body = []) {
      if (call.flags & NO_REPLY) return;
      send({ type: TYPE.RETURN, destination: call.sender, replySerial: call.serial, signature, body });
    },

    fail(call, errorName, text) {
      if (call.flags & NO_REPLY) return;
      // A missing or empty text is replaced by the error name, so the body has a text to match its
      // signature.
      const answer = { destination: call.sender, replySerial: call.serial, signature: 's', body: [text || errorName] };
      send({ type: TYPE.ERROR, errorName, ...answer });
    },

    match: (rule) => bus.call({ ...BUS, member: 'AddMatch', signature: 's', body: [rule] }),

    // Ends the sending side. Calls still waiting settle through an answer, their own timer or the
    // "close" event.
    close() {
      closed = true;
      socket.end();
    },
  };

  function answered(message: Message): void {
    const call = waiting.get(message.replySerial ?? 0);
    if (!call) return;
    waiting.delete(message.replySerial ?? 0);
    clearTimeout(call.timer);
    if (message.type === TYPE.RETURN) call.resolve(message.body);
    else call.reject(new BusError(message.errorName || 'error', message.body[0]));
  }

  // A call without NO_REPLY gets an error answer if the handler is missing, returns false or
  // throws, so the caller need not wait for its timeout.
  function called(message: Message): void {
    try {
      if (bus.onCall?.(message)) return;
      const { iface = '', member = '' } = message;
      bus.fail(message, 'org.freedesktop.DBus.Error.UnknownMethod', `no ${iface}.${member} here`);
    } catch (error) {
      bus.fail(message, 'org.freedesktop.DBus.Error.Failed', asError(error).message);
    }
  }

  function signalled(message: Message): void {
    try {
      bus.onSignal?.(message);
    } catch {
      // A listener's fault must not look like a broken stream and end the connection.
    }
  }

  function dispatch(message: Message): void {
    // Answers are handled even after close(), so waiting calls can still settle. Incoming calls
    // and signals are then dropped.
    if (message.type === TYPE.RETURN || message.type === TYPE.ERROR) answered(message);
    else if (closed) return;
    else if (message.type === TYPE.CALL) called(message);
    else if (message.type === TYPE.SIGNAL) signalled(message);
  }

  return new Promise((resolve, reject) => {
    // Serves the timer, a failed Hello and a broken stream. Once connected the reject has no
    // effect, but destroying the socket leads to "close", which fails the waiting calls.
    function giveUp(error: Error): void {
      closed = true;
      clearTimeout(timer);
      socket.destroy();
      reject(error);
    }
    const timer = setTimeout(() => giveUp(new Error('the session bus did not answer')), timeoutMs);

    // BEGIN must go out before Hello, as it ends the text phase. The caller gets the bus only when
    // the name is known.
    function begin(line: string): void {
      if (!line.startsWith('OK')) throw new Error(`the session bus refused us: ${line.slice(0, 80)}`);
      socket.write(`BEGIN${LINE_END}`);
      bus.call({ ...BUS, member: 'Hello' }, timeoutMs).then(([name]) => {
        uniqueName = typeof name === 'string' ? name : '';
        clearTimeout(timer);
        resolve(bus);
      }, giveUp);
    }

    socket.on('data', collector(begin, dispatch, giveUp));
    // An error is always followed by "close".
    socket.on('error', () => {});
    // Marks the bus closed before settling anything, so a handler that calls again is refused.
    // onClose comes last, when the map is already empty.
    socket.on('close', () => {
      closed = true;
      clearTimeout(timer);
      for (const call of waiting.values()) {
        clearTimeout(call.timer);
        call.reject(new Error('the bus closed'));
      }
      waiting.clear();
      reject(new Error('the session bus closed the connection'));
      bus.onClose?.();
    });

    // Where the platform has no getuid, 0 is sent.
    const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
    socket.write(`\0AUTH EXTERNAL ${user}${LINE_END}`);
  });
}

/** Puts arrivals together into the server's first line and then into whole messages. */
function collector(onLine: (line: string) => void, onMessage: (message: Message) => void, onBad: (e: Error) => void) {
  let chunks: Buffer[] = [];
  let have = 0;
  // The number of bytes worth looking at. Below it chunks are only stored, which avoids joining a
  // large message again for each arrival.
  let need = 1;
  let greeted = false;
  let broken = false;

  // Returns the bytes untouched until the line end has arrived, otherwise what follows it. onLine
  // throws on a refusal, and the catch below passes that on.
  function greeting(bytes: Buffer): Buffer {
    const end = bytes.indexOf(LINE_END);
    if (end < 0) return bytes;
    greeted = true;
    onLine(bytes.toString('latin1', 0, end));
    return bytes.subarray(end + LINE_END.length);
  }

  function messages(bytes: Buffer): Buffer {
    let rest = bytes;
    for (let next = parse(rest); next; next = parse(rest)) {
      rest = rest.subarray(next.used);
      onMessage(next.message);
    }
    // Either the full length of the unfinished message or 16 while its header is incomplete. It is
    // more than what is left, so the next look waits for new data.
    need = bytesNeeded(rest);
    return rest;
  }

  return (chunk: Buffer): void => {
    // After a failure the message boundaries are lost, so later chunks are dropped and onBad runs
    // once.
    if (broken) return;
    chunks.push(chunk);
    have += chunk.length;
    if (have < need) return;
    try {
      let rest: Buffer = Buffer.concat(chunks);
      if (!greeted) rest = greeting(rest);
      // Tested again and not with else, because the chunk that completes the line may already hold
      // messages.
      if (greeted) rest = messages(rest);
      chunks = rest.length > 0 ? [rest] : [];
      have = rest.length;
    } catch (error) {
      broken = true;
      onBad(asError(error));
    }
  };
}
