import { homedir } from 'node:os';
import { basename } from 'node:path';
import type { Background } from '../core/background';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { PlatformAdapter } from '../platform/contract';
import { editorOf, editorProject, isFolder } from './code-words-editors';
import { buildLexicon, type Lexicon } from './code-words-lexicon';
import { applyNames } from './code-words-names';

const TTL_MS = 10 * 60_000;
const CURRENT_MS = 2 * 60_000;
const PANE_ACTIVE_S = 60;
const TMUX_TIMEOUT_MS = 800;
/** Programs started from the macOS desktop don't have the package managers' folders on their search path. */
const MAC_TMUX = ['/opt/homebrew/bin/tmux', '/usr/local/bin/tmux'];

export interface CodeWordsPorts {
  platform: Pick<PlatformAdapter, 'id' | 'run' | 'focusedAppId' | 'focusedWindowTitle'>;
  pasteTargetClass(): Promise<string>;
  isTerminalClass(cls: string): boolean;
  settings(): { readonly codeWords?: boolean };
  logger: Pick<Logger, 'info' | 'warn'>;
  background: Background;
}

interface CacheEntry {
  at: number;
  /** None while it is being built, and after a failure. */
  lexicon: Lexicon | null;
}

/** Writes the names of the open project as its source does. A paste never waits for them. */
export function createCodeWords({ platform, logger, background, ...ports }: CodeWordsPorts) {
  const cache = new Map<string, CacheEntry>();
  let current: { root: string; at: number } | null = null;
  let search = 0;

  /** The folder of the multiplexer pane that took input last. */
  async function tmuxActivePanePath(): Promise<string> {
    const args = ['list-clients', '-F', '#{client_activity} #{pane_current_path}'];
    for (const tmux of platform.id === 'darwin' ? [...MAC_TMUX, 'tmux'] : ['tmux']) {
      const { ok, stdout } = await platform.run(tmux, args, { timeoutMs: TMUX_TIMEOUT_MS });
      if (ok) return latestPane(stdout);
    }
    return '';
  }

  function lexiconFor(root: string): void {
    const now = Date.now();
    for (const [key, { at }] of cache) if (now - at >= TTL_MS) cache.delete(key);
    if (cache.has(root)) return;
    const entry: CacheEntry = { at: now, lexicon: null };
    cache.set(root, entry);
    buildLexicon(root, platform.run).then(
      (lexicon) => {
        entry.lexicon = lexicon;
        const { forms, files, ms } = lexicon;
        logger.info(`code words: ${forms.size} names from ${files} files of ${basename(root)} in ${ms} ms`);
      },
      (failure) => logger.warn(`code words: ${reasonOf(failure)}`),
    );
  }

  async function openFolder(): Promise<string> {
    const cls = (await (platform.focusedAppId?.() ?? ports.pasteTargetClass())).toLowerCase();
    if (editorOf(cls)) return editorProject(cls, await platform.focusedWindowTitle());
    return ports.isTerminalClass(cls) ? tmuxActivePanePath() : '';
  }

  async function findProject(): Promise<string | null> {
    const root = await openFolder();
    // The home folder holds everything, so it is no project.
    return root && root !== homedir() && isFolder(root) ? root : null;
  }

  async function readProject(): Promise<void> {
    const root = await findProject();
    if (root) lexiconFor(root);
  }

  async function prepare(): Promise<void> {
    const mine = ++search;
    current = null;
    const root = await findProject();
    if (mine !== search || !root) return;
    current = { root, at: Date.now() };
    lexiconFor(root);
  }

  const isOn = () => ports.settings().codeWords !== false;

  return {
    editorOf,

    /** While the person speaks: a large project takes longer to read than a sentence to be written. */
    readAhead(): void {
      if (isOn()) background('code words', readProject);
    },

    /** At a key-up that leads to a dictation. */
    prepareCodeWords(): void {
      if (isOn()) background('code words', prepare);
    },

    apply(text: string): { text: string; names: string[] } {
      const isFresh = current && Date.now() - current.at <= CURRENT_MS;
      const lexicon = isFresh && current ? cache.get(current.root)?.lexicon : null;
      return lexicon ? applyNames(text, lexicon) : { text, names: [] };
    },
  };
}

function latestPane(clients: string): string {
  let latest = { at: 0, path: '' };
  for (const line of clients.split('\n')) {
    const [, at, path] = /^(\d+) (.+)$/.exec(line.trim()) ?? [];
    if (at && path && Number(at) > latest.at) latest = { at: Number(at), path };
  }
  return Date.now() / 1000 - latest.at <= PANE_ACTIVE_S ? latest.path : '';
}
