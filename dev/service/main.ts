/*
 * Reads the settings from the environment, starts the service, and closes it on SIGINT or SIGTERM.
 */
import { homedir } from 'node:os';
import path from 'node:path';
import { createService } from './service';

/**
 * With `||` an empty variable counts as unset.
 */
const dataHome = process.env.XDG_DATA_HOME || path.join(homedir(), '.local/share');
const dataFile = process.env.MURVO_SERVICE_DATA || path.join(dataHome, 'murvo-service', 'state.json');

const service = await createService({
  dataFile,
  port: Number(process.env.MURVO_SERVICE_PORT || 8787),
  controlOverHttp: process.env.MURVO_SERVICE_CONTROL === '1',
  log: (line) => console.error(line),
}).catch((error: unknown) => {
  const taken = error instanceof Error && 'code' in error && error.code === 'EADDRINUSE';
  console.error(`The small Murvo service cannot start: ${taken ? 'its port is taken' : String(error)}.`);
  process.exit(1);
});
service.warm();
console.log(
  `The small Murvo service listens on ${service.url}. It keeps its accounts and mails in ${path.dirname(dataFile)}.`,
);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  // The handler runs once, so a second signal of the same kind ends the process without waiting
  // for close. The exit follows even when closing fails.
  process.once(signal, () => void service.close().finally(() => process.exit(0)));
}
