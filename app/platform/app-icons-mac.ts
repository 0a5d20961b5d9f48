import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Run } from './contract';
import { macBundleId } from './known-apps';

const SPOTLIGHT_TIMEOUT_MS = 1500;
const AGENTS = ['claude-code', 'codex'];

export interface MacIconPorts {
  run: Run;
  /** Null when the per-user data folder cannot be had. */
  userData: string | null;
  /** A bundle's picture as the file manager shows it, 64 x 64, as PNG; null when there is none. */
  bundlePicture(path: string): Promise<Uint8Array | null>;
}

export interface WarmOptions {
  bundlePath?(id: string): string;
  timeoutMs?: number;
}

/** Pictures come from the bundles, which is slow: they are made ahead of time, and kept on disk for the next run. */
export function createMacIcons({ run, userData, bundlePicture }: MacIconPorts) {
  /** "" after a search that found nothing. */
  const icons = new Map<string, string>();
  const folder = userData === null ? null : join(userData, 'app-icons');

  async function bundleOf(id: string, options: WarmOptions): Promise<string> {
    const running = options.bundlePath?.(id);
    if (running) return running;
    // Ids also come from the journal of other computers, and this one becomes part of a query.
    if (!/^[\w.-]+$/.test(id)) return '';
    const query = `kMDItemCFBundleIdentifier == '${id}'c`;
    const { ok, stdout } = await run('/usr/bin/mdfind', [query], { timeoutMs: SPOTLIGHT_TIMEOUT_MS });
    return (ok && stdout.split('\n').find((line) => line.endsWith('.app'))) || '';
  }

  async function make(id: string, options: WarmOptions): Promise<void> {
    const file = folder && join(folder, `${id.replace(/[^A-Za-z0-9._-]/g, '_')}.png`);
    const stored = file ? await readFile(file).catch(() => null) : null;
    if (stored) {
      icons.set(id, pngUrl(stored));
      return;
    }
    const bundle = await bundleOf(id, options);
    const png = bundle ? await bundlePicture(bundle).catch(() => null) : null;
    icons.set(id, png ? pngUrl(png) : '');
    if (!png || !folder || !file) return;
    await mkdir(folder, { recursive: true })
      .then(() => writeFile(file, png))
      .catch(() => {});
  }

  return {
    iconFor: (key: string) => icons.get(macBundleId(key)) || null,

    async warm(keys: readonly string[], options: WarmOptions = {}): Promise<void> {
      const wanted = new Set(keys.map((key) => key.toLowerCase()).filter((key) => !AGENTS.includes(key)));
      const missing = [...new Set([...wanted].map(macBundleId))].filter((id) => id && !icons.has(id));
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<void>((resolve) => {
        timer = setTimeout(resolve, options.timeoutMs ?? 1500);
      });
      await Promise.race([late, Promise.allSettled(missing.map((id) => make(id, options)))]);
      clearTimeout(timer);
    },
  };
}

const pngUrl = (png: Uint8Array) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
