import { closeSync } from 'node:fs';
import net from 'node:net';
import { endianness } from 'node:os';

/** A file in the file system, or a name in Linux's abstract namespace. */
export type SocketName = { path: string } | { abstract: string };

/** The first Unix-domain socket that a D-Bus server address names. */
export function socketPath(address: string): SocketName | undefined {
  for (const entry of address.split(';')) {
    const colon = entry.indexOf(':');
    if (colon < 0 || entry.slice(0, colon) !== 'unix') continue;
    const pairs = new Map<string, string>();
    for (const pair of entry.slice(colon + 1).split(',')) {
      const equals = pair.indexOf('=');
      if (equals > 0) pairs.set(pair.slice(0, equals), decodeURIComponent(pair.slice(equals + 1)));
    }
    const [path, abstract] = [pairs.get('path'), pairs.get('abstract')];
    if (path) return { path };
    if (abstract) return { abstract };
  }
  return undefined;
}

export async function openSocket(name: SocketName): Promise<net.Socket> {
  if ('path' in name) return net.connect({ path: name.path });
  const fd = await connectAbstract(name.abstract);
  return new net.Socket({ fd, readable: true, writable: true });
}

const AF_UNIX = 1;
const STREAM_CLOEXEC_NONBLOCK = 0o1 | 0o2000000 | 0o4000;

/** Node 20 pads abstract names with zeros, which makes them other names: libc connects instead. */
async function connectAbstract(name: string): Promise<number> {
  const { default: koffi } = await import('koffi');
  const libc = koffi.load(null);
  const socket = libc.func('int socket(int domain, int type, int protocol)');
  const connect = libc.func('int connect(int fd, const void *address, uint32_t length)');
  const address = Buffer.concat([Buffer.alloc(3), Buffer.from(name)]);
  if (endianness() === 'LE') address.writeUInt16LE(AF_UNIX, 0);
  else address.writeUInt16BE(AF_UNIX, 0);
  const fd: number = socket(AF_UNIX, STREAM_CLOEXEC_NONBLOCK, 0);
  if (fd < 0) throw new Error('no socket');
  if (connect(fd, address, address.length) !== 0) {
    closeSync(fd);
    throw new Error('the session bus is not there');
  }
  return fd;
}
