import { readdirSync, readFileSync } from 'node:fs';

export interface ProcessRecord {
  id: number;
  parent: number;
  name: string;
  /** Seconds of processor time used so far. */
  processorTime: number;
}

const TICKS_PER_SECOND = 100;

function readProcess(id: number): ProcessRecord | null {
  try {
    const line = readFileSync(`/proc/${id}/stat`, 'utf8');
    const end = line.lastIndexOf(')');
    const fields = line.slice(end + 2).split(' ');
    if (fields[0] === 'Z') return null;
    return {
      id,
      parent: Number(fields[1]),
      name: line.slice(line.indexOf('(') + 1, end),
      processorTime: (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND,
    };
  } catch {
    return null;
  }
}

function hasMark(id: number, mark: string): boolean {
  try {
    return readFileSync(`/proc/${id}/environ`, 'latin1').split('\0').includes(mark);
  } catch {
    return false;
  }
}

/** Every process with this variable in its environment, and all that these started. */
export function processesWith(mark: string): ProcessRecord[] {
  const all = readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? (readProcess(Number(name)) ?? []) : []));
  const found = new Map(all.filter(({ id }) => hasMark(id, mark)).map((process) => [process.id, process]));
  for (let before = -1; before !== found.size; ) {
    before = found.size;
    for (const process of all) if (found.has(process.parent)) found.set(process.id, process);
  }
  return [...found.values()];
}

const kilobytes = (text: string, field: string) =>
  Number(text.match(new RegExp(`^${field}:\\s+(\\d+)`, 'm'))?.[1] ?? 0);

/** Megabytes, shared memory counted by share. `files`: with those of programs and libraries that lie in memory. */
export function memoryOf(processes: readonly ProcessRecord[], { files = true } = {}): number {
  const sizes = processes.map(({ id }) => {
    const share = readFileSync(`/proc/${id}/smaps_rollup`, 'utf8');
    return kilobytes(share, 'Pss') - (files ? 0 : kilobytes(share, 'Pss_File'));
  });
  return sizes.reduce((sum, size) => sum + size, 0) / 1024;
}
