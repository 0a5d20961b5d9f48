/*
 * Builds a dictionary from spoken words to the names that a project's source code uses. The source
 * files are listed by git, or by walking the folders when git fails, then read one after another
 * while their compound names are counted; the counts finally decide which spelling each spoken
 * form stands for. Files, bytes, time and names are all limited, and a reading budget that runs
 * out gives a smaller dictionary, not an error.
 */
import { constants } from 'node:fs';
import { open, readdir, realpath } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Run } from '../platform/contract';
import { isNameWorthIt, type Names, partsOf } from './code-words-names';

const MAX_FILES = 4000;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const TIME_BUDGET_MS = 2500;
const KEEP_NAMES = 30_000;
/** How many names are split in one turn of the event loop: a paste may be waiting for it. */
const NAMES_A_TURN = 2000;

const SOURCE_EXT = new Set(
  (
    '.js .mjs .cjs .ts .tsx .jsx .py .kt .kts .swift .go .rs .java .rb .php .c .h .cc .cpp .hpp .cs .m .mm .scala ' +
    '.sql .sh .dart .vue .svelte .lua .ex .exs .clj .hs .ml .r .jl .zig .gd'
  ).split(' '),
);

const SKIP_DIRS = new Set(
  (
    'node_modules .git dist build out target vendor .venv venv __pycache__ .next .nuxt coverage .gradle .idea .vscode ' +
    'Pods DerivedData .cache bundled'
  ).split(' '),
);

export interface Lexicon extends Names {
  root: string;
  /** How many files were read, and how long it took. */
  files: number;
  ms: number;
}

export async function buildLexicon(root: string, run: Run, budgetMs = TIME_BUDGET_MS): Promise<Lexicon> {
  const started = Date.now();
  const counts = new Map<string, number>();
  let files = 0;
  // Needed for readRegularFile, which refuses a path that differs from its resolved form: under a
  // root reached through a link, it would refuse every file. A root that does not exist rejects
  // the whole build.
  const realRoot = await realpath(root);
  for (const file of await sourceFiles(realRoot, run)) {
    // Listing the files counts too: if it took 1500 ms of 2500, 1000 are left for reading. The
    // check stands between files, so one that was begun is finished.
    if (Date.now() - started > budgetMs) break;
    const text = await readRegularFile(join(realRoot, file));
    if (text === null) continue;
    countNames(text, counts);
    files++;
  }
  const forms = await spokenForms(counts);
  // No form has fewer than two words, since isNameWorthIt turns those down.
  let maxWords = 2;
  for (const form of forms.keys()) maxWords = Math.max(maxWords, form.split(' ').length);
  return { root, forms, maxWords, files, ms: Date.now() - started };
}

async function sourceFiles(root: string, run: Run): Promise<string[]> {
  // The walk may list three times as many files as are kept, because those that are not source
  // code drop out only afterwards.
  const files = (await gitFiles(root, run)) ?? (await walkFiles(root, MAX_FILES * 3));
  return files
    .filter(
      (file) => SOURCE_EXT.has(extname(file).toLowerCase()) && !file.split('/').some((part) => SKIP_DIRS.has(part)),
    )
    .slice(0, MAX_FILES);
}

/**
 * Null sends sourceFiles to the folder walk, while an empty list is taken as git's answer. With -z
 * the paths end in a zero byte, so blanks and line breaks in them do no harm.
 */
async function gitFiles(root: string, run: Run): Promise<string[] | null> {
  const { ok, stdout } = await run(
    'git',
    ['-C', root, 'ls-files', '-z', '--cached', '--others', '--exclude-standard'],
    {
      timeoutMs: 1500,
      maxBytes: 32 * 1024 * 1024,
      // The folder may be anybody's, and its own configuration can name programs for git to start.
      env: {
        GIT_CONFIG_COUNT: '1',
        GIT_CONFIG_KEY_0: 'core.fsmonitor',
        GIT_CONFIG_VALUE_0: 'false',
        GIT_NO_LAZY_FETCH: '1',
        GIT_ALLOW_PROTOCOL: '',
      },
    },
  );
  return ok ? stdout.split('\0').filter(Boolean) : null;
}

/** Depth first, links neither followed nor listed. */
export async function walkFiles(root: string, limit: number): Promise<string[]> {
  const files: string[] = [];
  const folders = [''];
  // The root itself is the empty string, so the loop must test for undefined; a test for truth
  // would end it at once.
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (entry.name.startsWith('.') && entry.name !== '.github') continue;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      // push returns the new length, so the walk stops as soon as the limit is reached.
      if (entry.isDirectory() && !SKIP_DIRS.has(entry.name)) folders.push(path);
      else if (entry.isFile() && files.push(path) === limit) return files;
    }
  }
  return files;
}

/** Git also lists links, pipes and devices, whose reading may never end. Null for those and for what is too large. */
async function readRegularFile(path: string): Promise<string | null> {
  try {
    if ((await realpath(path)) !== path) return null;
    // Without O_NONBLOCK, opening a pipe that nobody writes to would wait. A platform that lacks
    // one of these flags gets 0 for it.
    const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
    try {
      const stats = await file.stat();
      if (!stats.isFile() || stats.size > MAX_FILE_BYTES) return null;
      const { buffer, bytesRead } = await file.read(Buffer.alloc(stats.size), 0, stats.size, 0);
      return buffer.toString('utf8', 0, bytesRead);
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}

function countNames(text: string, counts: Map<string, number>): void {
  for (const [name] of text.matchAll(/[A-Za-z_][A-Za-z0-9_]{3,63}/g)) {
    // Only names with an inner capital or underscore count: "userId" and "max_len" do, "User" and
    // "total" do not.
    if (/[a-z][0-9]*[A-Z]|[A-Za-z0-9]_[A-Za-z0-9]/.test(name)) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
}

/** The most frequent spelling of a form wins, and of equally frequent ones the first that was met. */
async function spokenForms(counts: ReadonlyMap<string, number>): Promise<Map<string, string>> {
  const best = new Map<string, { name: string; count: number }>();
  let turn = 0;
  for (const [name, count] of counts) {
    if (++turn % NAMES_A_TURN === 0) await nextTurn();
    const parts = partsOf(name);
    if (!isNameWorthIt(parts)) continue;
    const form = parts.join(' ');
    // With "userId" met 5 times and "user_id" 3 times, "user id" stands for "userId", whichever
    // came first.
    if (count > (best.get(form)?.count ?? 0)) best.set(form, { name, count });
  }
  const entries = [...best];
  if (entries.length > KEEP_NAMES) entries.sort(([, a], [, b]) => b.count - a.count).splice(KEEP_NAMES);
  return new Map(entries.map(([form, { name }]) => [form, name]));
}
