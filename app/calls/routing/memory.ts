import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { quietly } from '../../core/background';
import { replaceFileSync } from '../../core/files';
import { isRecord } from '../../core/records';

/** How the person had their sound before a call took it another way. */
export interface Before {
  /** The default output or microphone. */
  device: string;
  /** Apps that were put on a device of their own, by the numbers of their streams. All others follow the default. */
  streams: Readonly<Record<string, string>>;
}

const NAMES = { sink: 'call-output.json', source: 'call-microphone.json' } as const;

export const memoryFile = (userData: string, side: keyof typeof NAMES) => path.join(userData, NAMES[side]);

/** An earlier run has not given everything back. */
export const hasSoundLeft = (userData: string) =>
  existsSync(memoryFile(userData, 'sink')) || existsSync(memoryFile(userData, 'source'));

export type Memory = ReturnType<typeof createMemory>;

/** Outlives a run that is killed in the middle of a call. */
export function createMemory(file: string) {
  let before: Before | null = null;
  return {
    now: () => before,
    /** Also what an earlier run has left. */
    recall(): Before | null {
      quietly(() => {
        before ??= readBefore(JSON.parse(readFileSync(file, 'utf8')));
      });
      return before;
    },
    keep(next: Before): void {
      if (JSON.stringify(next) === JSON.stringify(before)) return;
      before = next;
      quietly(() => replaceFileSync(file, JSON.stringify(next)));
    },
    forget(): void {
      before = null;
      quietly(() => rmSync(file, { force: true }));
    },
  };
}

function readBefore(stored: unknown): Before | null {
  if (!isRecord(stored) || typeof stored.device !== 'string' || !isRecord(stored.streams)) return null;
  const streams = Object.entries(stored.streams).flatMap(([index, device]) =>
    typeof device === 'string' ? [[index, device] as const] : [],
  );
  return { device: stored.device, streams: Object.fromEntries(streams) };
}
