import { closeSync, constants, openSync, writeSync } from 'node:fs';
import { Socket } from 'node:net';
import path from 'node:path';
import { systemCalls } from './system-calls';

const EXCLUSIVE_AT_ONCE = 2 | 4;

function readCommandLine(line: string): string[] {
  try {
    const texts: unknown = JSON.parse(line);
    return Array.isArray(texts) ? texts.map(String) : [];
  } catch {
    return [];
  }
}

export interface InstanceLock {
  /** False when another copy holds it; that copy has then been given the command line. */
  hold(commandLine: readonly string[]): boolean;
  /** In the copy that holds it. Whoever came before this is told of first. */
  onLaunch(launched: (commandLine: string[]) => void): void;
}

/**
 * One running copy a folder. The system itself drops the lock when its holder ends, however it ends. The other copies
 * leave word in a pipe beside it.
 */
export function createInstanceLock(folder: string): InstanceLock {
  const file = path.join(folder, 'instance.lock');
  const pipe = path.join(folder, 'instance.pipe');
  let reader: number | undefined;

  function onLaunch(launched: (commandLine: string[]) => void): void {
    if (reader === undefined) return;
    const socket = new Socket({ fd: reader, writable: false });
    let text = '';
    socket.setEncoding('utf8');
    socket.on('error', () => {});
    socket.on('data', (piece: string) => {
      const lines = (text + piece).split('\n');
      text = lines.pop() ?? '';
      for (const line of lines) launched(readCommandLine(line));
    });
    socket.unref();
  }

  function tell(commandLine: readonly string[]): void {
    try {
      const writer = openSync(pipe, constants.O_WRONLY | constants.O_NONBLOCK);
      writeSync(writer, `${JSON.stringify(commandLine)}\n`);
      closeSync(writer);
    } catch {
      // It is just starting, or just ending: it shows its window by itself, or there is nothing to show.
    }
  }

  function hold(commandLine: readonly string[]): boolean {
    const { flock, mkfifo } = systemCalls();
    // Stays open for the life of the process: the lock goes with it.
    const lock = openSync(file, 'a', 0o600);
    if (flock(lock, EXCLUSIVE_AT_ONCE) !== 0) {
      closeSync(lock);
      tell(commandLine);
      return false;
    }
    // There already from the last run, as a rule.
    mkfifo(pipe, 0o600);
    // Open for writing too, or each visitor that leaves would end the stream.
    reader = openSync(pipe, constants.O_RDWR | constants.O_NONBLOCK);
    return true;
  }

  return {
    hold(commandLine) {
      try {
        return hold(commandLine);
      } catch {
        // Where no file can be written, nobody else holds it either.
        return true;
      }
    },
    onLaunch,
  };
}
