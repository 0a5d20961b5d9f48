import { closeSync, constants, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { systemCalls } from '../shell/system-calls';

/** As much as a pipe holds. */
const ROOM = 65_536;

/**
 * A pipe that is read every so many milliseconds: what comes meanwhile wakes nobody, while a stream would take each bit
 * at once. Null where none can be made.
 */
export function createSlowPipe(every: number, heard: (bytes: Buffer) => void) {
  const room = Buffer.alloc(ROOM);
  let ends: { reader: number; writer: number };
  try {
    ends = openPipe();
  } catch {
    return null;
  }
  const { reader, writer } = ends;

  function read(): void {
    let length = 0;
    try {
      length = readSync(reader, room);
    } catch {
      // There is nothing in it.
    }
    if (length > 0) heard(Buffer.from(room.subarray(0, length)));
  }
  const reading = setInterval(read, every);

  return {
    /** For a program to write to. */
    writer,
    /** The program has it. */
    handedOver: () => closeSync(writer),
    /** The program has ended. */
    end(): void {
      clearInterval(reading);
      read();
      closeSync(reader);
    },
  };
}

/** It has a name only until both ends are open. */
function openPipe() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'murvo-'));
  try {
    const name = path.join(folder, 'pipe');
    systemCalls().mkfifo(name, 0o600);
    const reader = openSync(name, constants.O_RDONLY | constants.O_NONBLOCK);
    return { reader, writer: openSync(name, constants.O_WRONLY) };
  } finally {
    rmSync(folder, { recursive: true });
  }
}
