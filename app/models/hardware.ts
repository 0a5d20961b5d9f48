import os from 'node:os';
import { quietly } from '../core/background';
import type { PlatformAdapter } from '../platform/contract';
import type { Hardware } from '../shared/models';

export interface HardwarePorts {
  run: PlatformAdapter['run'];
  /** The graphics card's name is known now. */
  changed(): void;
}

const GIBIBYTE = 1024 ** 3;
/** What one process may take of memory that the graphics chip shares. */
const SHARED = 0.66;

export const tidyProcessor = (name: string): string =>
  name
    .replace(/\s+/g, ' ')
    .replace(/\((R|TM)\)|\bCPU\b|@.*$/gi, '')
    .replace(/^\s*\d+(st|nd|rd|th) Gen /i, '')
    .replace(/\s+/g, ' ')
    .trim();

/** As the tool of the maker tells it: a name, and the memory in MiB. */
export function readCard(answer: string): Hardware['gpu'] {
  const [name = '', memory = ''] = (answer.split('\n')[0] ?? '').split(',').map((part) => part.trim());
  return name ? { name: name.replace(/GeForce\s*/i, ''), gb: Math.round(Number(memory) / 1024) || 0 } : null;
}

/** What this computer has for models to run on. */
export function createHardware({ run, changed }: HardwarePorts) {
  let known: Hardware | null = null;
  let hasAsked = false;

  function look(): Hardware {
    const processors = os.cpus();
    const cpu = tidyProcessor(processors[0]?.model ?? '');
    const memory = os.totalmem() / GIBIBYTE;
    const isShared = process.platform === 'darwin' && process.arch === 'arm64';
    const gpu = isShared ? { name: `${cpu} GPU`, gb: Math.floor(memory * SHARED), unified: true } : null;
    return { cpu, cores: processors.length, ramGb: Math.ceil(memory), gpu };
  }

  async function askCard(): Promise<void> {
    const query = ['--query-gpu=name,memory.total', '--format=csv,noheader,nounits'];
    const { ok, stdout } = await run('nvidia-smi', query, { timeoutMs: 3000 });
    const gpu = ok ? readCard(stdout) : null;
    if (!gpu) return;
    known = { ...look(), gpu };
    changed();
  }

  return {
    hardware(): Hardware {
      known ??= look();
      return known;
    },
    /** Once, and only for somebody who wants to see it: the question can wake a sleeping card. */
    findCard(): void {
      if (hasAsked || process.platform === 'darwin') return;
      hasAsked = true;
      quietly(askCard);
    },
  };
}
