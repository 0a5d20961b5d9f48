import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';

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

const MEGABYTE = 1024 * 1024;

/** Megabytes that are no program files; what several processes share counts once. */
export function ownMemory(processes: readonly ProcessRecord[]): number {
  const sizes = processes.map(({ id }) => {
    const shares = readFileSync(`/proc/${id}/smaps_rollup`, 'utf8');
    return kilobytes(shares, 'Pss') - kilobytes(shares, 'Pss_File');
  });
  return sizes.reduce((sum, size) => sum + size, 0) / 1024;
}

const PAGE = 4096;
/** Two bits of the kernel's record of a page: it lies in memory, and belongs to a file. */
const [IN_MEMORY, OF_FILE] = [0x80, 0x20];

/** Adds the parts of program files that this process has in memory. */
function addFilePages(id: number, found: Map<string, Set<number>>): void {
  const records = openSync(`/proc/${id}/pagemap`, 'r');
  for (const line of readFileSync(`/proc/${id}/maps`, 'utf8').split('\n')) {
    const [range = '', , offset = '', device, inode, name = ''] = line.split(/\s+/);
    if (!name.startsWith('/') || /^\/(dev|memfd:|SYSV)|\(deleted\)$/.test(name + line.slice(-9))) continue;
    const [from = 0, to = 0] = range.split('-').map((address) => Number.parseInt(address, 16) / PAGE);
    const bytes = Buffer.alloc((to - from) * 8);
    const length = readSync(records, bytes, 0, bytes.length, from * 8);
    const file = `${device} ${inode}`;
    const pages = found.get(file) ?? new Set();
    found.set(file, pages);
    const first = Number.parseInt(offset, 16) / PAGE;
    for (let at = 0; at * 8 < length; at++) {
      const bits = bytes.readUInt8(at * 8 + 7);
      if (bits & IN_MEMORY && bits & OF_FILE) pages.add(first + at);
    }
  }
  closeSync(records);
}

/** Megabytes as if these processes were alone: others that run the same programs change nothing. */
export function memoryOf(processes: readonly ProcessRecord[]): number {
  const found = new Map<string, Set<number>>();
  for (const { id } of processes) addFilePages(id, found);
  const pages = [...found.values()].reduce((sum, { size }) => sum + size, 0);
  return ownMemory(processes) + (pages * PAGE) / MEGABYTE;
}
