import type { PlatformAdapter, PlatformContext } from './contract';
import { createDarwinAdapter } from './darwin';
import { createLinuxAdapter } from './linux';
import { createWindowsAdapter } from './windows';

const ADAPTERS: Partial<Record<NodeJS.Platform, (ctx: PlatformContext) => PlatformAdapter>> = {
  linux: createLinuxAdapter,
  darwin: createDarwinAdapter,
  win32: createWindowsAdapter,
};

/** The one place that asks which operating system this is. */
export function create(ctx: PlatformContext): PlatformAdapter {
  const createAdapter = ADAPTERS[process.platform];
  if (!createAdapter) throw new Error(`unsupported platform: ${process.platform}`);
  return createAdapter(ctx);
}
