import { appendFileSync, statSync, truncateSync } from 'node:fs';
import path from 'node:path';

export interface Logger {
  info(message: unknown): void;
  warn(message: unknown): void;
  error(message: unknown): void;
}

const MAX_BYTES_AT_START = 1_048_576;

/** Without a listener, a write after the terminal has gone would end the program. */
const ignoreGoneTerminal = () => {};

interface Streams {
  out: NodeJS.WritableStream;
  err: NodeJS.WritableStream;
}

export function createLogger({ out, err }: Streams = { out: process.stdout, err: process.stderr }) {
  let file: string | undefined;
  for (const stream of [out, err]) {
    if (!stream.listeners('error').includes(ignoreGoneTerminal)) stream.on('error', ignoreGoneTerminal);
  }

  function write(level: 'INFO' | 'WARN' | 'ERROR', message: unknown) {
    const line = `${new Date().toISOString()} [${level}] ${String(message)}\n`;
    try {
      (level === 'ERROR' ? err : out).write(line);
    } catch {
      // A closed stream; the file still gets the line.
    }
    try {
      if (file) appendFileSync(file, line);
    } catch {
      // A full disk must not stop the program; the next line tries again.
    }
  }

  return {
    /** Until then, lines go to the console only. */
    init(userDataDir: string) {
      file = path.join(userDataDir, 'murvo.log');
      try {
        if (statSync(file).size > MAX_BYTES_AT_START) truncateSync(file);
      } catch {
        // Not there yet: the first line makes it.
      }
    },
    info: (message: unknown) => write('INFO', message),
    warn: (message: unknown) => write('WARN', message),
    error: (message: unknown) => write('ERROR', message),
  } satisfies Logger & { init(userDataDir: string): void };
}
