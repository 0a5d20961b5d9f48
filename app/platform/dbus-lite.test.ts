/*
 * Runs the client over a real Unix socket against a small bus in the same process. The server
 * keeps the client's first line and its later messages in shared variables, and tests speak as the
 * bus by writing to the peer socket. These variables are reset before each test, and connections
 * made through ready() are closed after it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import net from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type Bus, connect } from './dbus-lite';
import { socketPath } from './dbus-lite-socket';
import { build, type Message, NO_REPLY, type Outgoing, parse, TYPE } from './dbus-lite-wire';

// Entries that cannot be used are passed over, as with tcp here. Percent codes are decoded, and a
// path wins over an abstract name in the same entry.
it.each([
  ['unix:path=/run/user/1000/bus', { path: '/run/user/1000/bus' }],
  ['unix:abstract=/tmp/dbus-ABC,guid=abc', { abstract: '/tmp/dbus-ABC' }],
  ['tcp:port=4;unix:path=/run/a%20b', { path: '/run/a b' }],
  ['unix:abstract=x,path=/y', { path: '/y' }],
  ['unix:tmpdir=/tmp', undefined],
  ['', undefined],
])('finds the socket of %s', (address, name) => {
  expect(socketPath(address)).toEqual(name);
});

describe('a connection', () => {
  let folder: string;
  let server: net.Server;
  let peer: net.Socket;
  let greeting: string;
  let first: string;
  let received: Message[];
  let open: Bus[];
  // A function, because the folder exists only once beforeEach has run.
  const address = () => `unix:path=${path.join(folder, 'bus')}`;

  // Messages from the bus carry serial 99 unless told otherwise, so answers to them must show 99
  // as their reply serial.
  const say = (message: Outgoing & { type: number }) => build({ serial: 99, ...message });

  /** A bus of one client: greets, answers Hello and AddMatch, and keeps the rest. */
  function serve(socket: net.Socket): void {
    peer = socket;
    let bytes = Buffer.alloc(0);
    socket.on('error', () => {});
    socket.on('data', (chunk) => {
      // The first chunk is taken whole as the client's opening line. An empty greeting sends
      // nothing back, which lets the client's timer run out.
      if (first === '') {
        first = chunk.toString('latin1');
        if (greeting) socket.write(`${greeting}\r\n`);
        return;
      }
      // BEGIN and its line end are 7 bytes and may arrive with or without the Hello message behind
      // them. Cutting on the letter B (0x42) is enough, since the client's own messages start with
      // 0x6c.
      bytes = Buffer.concat([bytes, bytes.length === 0 && chunk[0] === 0x42 ? chunk.subarray(7) : chunk]);
      for (let next = parse(bytes); next; next = parse(bytes)) {
        bytes = bytes.subarray(next.used);
        const { member, serial } = next.message;
        // Hello is answered but not kept, so the counts given to until() leave it out.
        if (member === 'Hello')
          socket.write(say({ type: TYPE.RETURN, replySerial: serial, signature: 's', body: [':1.7'] }));
        else received.push(next.message);
      }
    });
  }

  const until = (count: number) => vi.waitFor(() => expect(received).toHaveLength(count));

  async function ready(): Promise<Bus> {
    const bus = await connect({ address: address() });
    open.push(bus);
    return bus;
  }

  beforeEach(async () => {
    folder = mkdtempSync(path.join(tmpdir(), 'bus-'));
    [greeting, first, received, open] = ['OK 1234', '', [], []];
    server = net.createServer(serve);
    await new Promise<void>((done) => server.listen(path.join(folder, 'bus'), done));
  });

  afterEach(async () => {
    // Both ends are shut before the server, because server.close waits for open connections.
    for (const bus of open) bus.close();
    peer?.destroy();
    await new Promise((done) => server.close(done));
    rmSync(folder, { recursive: true });
  });

  it('introduces itself by user id and takes its name', async () => {
    const bus = await ready();
    // The id is sent as the hex of its decimal digits: user 1000 would be 31303030.
    expect(first).toBe(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`);
    expect(bus.name).toBe(':1.7');
  });

  it.each([
    ['REJECTED EXTERNAL', 'the session bus refused us: REJECTED EXTERNAL'],
    ['', 'the session bus did not answer'],
  ])('fails to connect when the server says "%s"', async (line, message) => {
    // An empty line makes the server stay silent, so this case ends through the 60 ms timer.
    greeting = line;
    await expect(connect({ address: address(), timeoutMs: 60 })).rejects.toThrow(message);
  });

  it('fails to connect where nothing listens', async () => {
    await expect(connect({ address: `${address()}-none` })).rejects.toThrow('the session bus closed the connection');
    await expect(connect({ address: 'unix:abstract=murvo-test-none' })).rejects.toThrow('closed the connection');
    await expect(connect({ address: 'tcp:port=1' })).rejects.toThrow('no session bus address');
  });

  it('matches answers to calls, and tells errors with their names', async () => {
    const bus = await ready();
    // C gets 20 ms and is left unanswered, while A and B have the default time.
    const calls = [bus.call({ member: 'A' }), bus.call({ member: 'B' }), bus.call({ member: 'C' }, 20)];
    // Attached at once, so the rejections already have a handler while the test waits for the
    // messages.
    const outcomes = Promise.allSettled(calls);
    await until(3);
    const [a, b, c] = received.map((message) => message.serial);
    const failure = { type: TYPE.ERROR, replySerial: a, errorName: 'org.x.Bad', signature: 's', body: ['why'] };
    // The answers go out in one write and in reverse order, so they can be matched only by reply
    // serial.
    peer.write(Buffer.concat([say({ type: TYPE.RETURN, replySerial: b, signature: 'u', body: [5] }), say(failure)]));
    expect(await outcomes).toEqual([
      { status: 'rejected', reason: expect.objectContaining({ message: 'org.x.Bad: why', dbusName: 'org.x.Bad' }) },
      { status: 'fulfilled', value: [5] },
      { status: 'rejected', reason: new Error('C was not answered') },
    ]);
    // A late answer finds no waiting call and must be dropped quietly. The call after it shows
    // that a message which cannot be written rejects the promise.
    peer.write(say({ type: TYPE.RETURN, replySerial: c }));
    await expect(bus.call({ member: 'D', signature: 'v', body: [1] })).rejects.toThrow('a variant is');
  });

  it('answers calls that arrive in pieces, and none that want no answer', async () => {
    const bus = await ready();
    // Covers the three outcomes of a handler: it answers and returns true, it throws, or it
    // returns false.
    bus.onCall = (call) => {
      if (call.member === 'Break') throw new Error('broken');
      if (call.member === 'Take') bus.reply(call, 's', ['taken']);
      return call.member === 'Take';
    };
    const names = ['Take', 'Break', 'Other'];
    const calls = names.map((member) => say({ type: TYPE.CALL, iface: 'a.b', member }));
    // These are sent ahead of the others, so a wrong answer to one of them would show up among the
    // three expected.
    const silent = names.map((member) => say({ type: TYPE.CALL, flags: NO_REPLY, member }));
    for (const byte of Buffer.concat([...silent, ...calls])) {
      peer.write(Buffer.from([byte]));
      // Lets the event loop run between bytes, so that the client sees partial messages.
      await new Promise(setImmediate);
    }
    await until(3);
    expect(received.map(({ errorName, body }) => [errorName, body[0]])).toEqual([
      [undefined, 'taken'],
      ['org.freedesktop.DBus.Error.Failed', 'broken'],
      ['org.freedesktop.DBus.Error.UnknownMethod', 'no a.b.Other here'],
    ]);
    expect(received.every((message) => message.replySerial === 99)).toBe(true);
  });

  // The text has 18 bytes. With fewer than 16 the client would go on waiting for a header instead
  // of failing.
  it.each([
    ['the bus goes away', () => peer.destroy()],
    ['the stream cannot be followed', () => peer.write('this is no message')],
  ])('ends once and fails what waits when %s', async (_, end) => {
    const bus = await ready();
    const onClose = vi.fn();
    bus.onClose = onClose;
    const call = bus.call({ member: 'A' });
    end();
    await expect(call).rejects.toThrow('the bus closed');
    await expect(bus.call({ member: 'B' })).rejects.toThrow('the bus is closed');
    // After the end a signal is dropped silently, whereas a call is rejected.
    expect(() => bus.signal({ member: 'S' })).not.toThrow();
    await vi.waitFor(() => expect(onClose).toHaveBeenCalledTimes(1));
  });
});
