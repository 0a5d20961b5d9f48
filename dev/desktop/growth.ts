import type { Murvo } from './murvo';
import { ownMemory } from './processes';

/** Node.js keeps garbage, and ever more room for it, for hundreds of dictations: a leak could not be told from that. */
const COLLECTING = `
  import { setFlagsFromString } from 'node:v8';
  import { runInNewContext } from 'node:vm';
  setFlagsFromString('--expose-gc');
  setInterval(runInNewContext('gc'), 2000).unref();`;

/** For a program whose memory is compared over a long time. */
export const TIDY = {
  NODE_OPTIONS: `--max-semi-space-size=1 --import=data:text/javascript,${encodeURIComponent(COLLECTING)}`,
};

export const MOST_GROWTH = 1.1;

/** Megabytes. */
export async function memoryNow({ main, pill, processes }: Murvo): Promise<number> {
  await Promise.all([main.collectGarbage(), pill.collectGarbage()]);
  // The share of files depends on who else has them open.
  return ownMemory(processes());
}
