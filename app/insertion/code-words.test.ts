import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Run } from '../platform/contract';
import { run } from '../platform/run';
import { createCodeWords } from './code-words';
import { editorFolders, editorOf, folderFromTitle } from './code-words-editors';
import { buildLexicon } from './code-words-lexicon';
import { applyNames } from './code-words-names';

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'project-')));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(root, { recursive: true });
});

function file(path: string, content: string) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content);
}

describe('the names of a project', () => {
  it.each([
    ['getUserById()', 'fix get user by id', 'fix getUserById'],
    ['getUserById()', 'Get user by id.', 'getUserById.'],
    ['isOpen isFileOpen', 'the file is open, is file open', 'the file is open, is file open'],
    [`${'userId '.repeat(10)} USER_ID USER_ID`, 'user id', 'userId'],
    ['parseConfig parseConfigFile', 'parse config file now', 'parseConfigFile now'],
    ['maxRetryDelay retryDelayMs', 'max retry delay ms', 'maxRetryDelay ms'],
    ['MAX_RETRIES', 'raise max retries', 'raise MAX_RETRIES'],
    ['getUserById', 'get user, by id and get user\nby id', 'get user, by id and get user\nby id'],
    [
      'XMLDocReader base64Encode',
      'xml doc reader, base64 encode, base 64 encode',
      'XMLDocReader, base64Encode, base 64 encode',
    ],
    ['idOf', "the user's id of", "the user's id of"],
  ])('with %s in it, "%s" becomes "%s"', async (source, heard, written) => {
    file('main.ts', source);
    expect(applyNames(heard, await buildLexicon(root, run)).text).toBe(written);
  });

  it('come from its own source files, with git or without', async () => {
    file('a.ts', 'sourceMarker');
    file('notes.txt', 'textMarker');
    file('node_modules/x.js', 'foreignMarker');
    file('ignored.ts', 'ignoredMarker');
    file('.gitignore', 'ignored.ts');
    expect([...(await buildLexicon(root, run)).forms.values()].sort()).toEqual(['ignoredMarker', 'sourceMarker']);
    execFileSync('git', ['init', '-q', root]);
    expect([...(await buildLexicon(root, run)).forms.values()]).toEqual(['sourceMarker']);
  });

  it('are read without running the folder’s programs or following its links', async () => {
    file('a.ts', 'sourceMarker');
    file('spy', `#!/bin/sh\ntouch ${root}/ran\n`);
    execFileSync('chmod', ['+x', join(root, 'spy')]);
    execFileSync('git', ['init', '-q', root]);
    execFileSync('git', ['-C', root, 'config', 'core.fsmonitor', join(root, 'spy')]);
    const outside = mkdtempSync(join(tmpdir(), 'outside-'));
    writeFileSync(join(outside, 'b.ts'), 'outsideMarker');
    symlinkSync('/dev/zero', join(root, 'endless.js'));
    symlinkSync(join(outside, 'b.ts'), join(root, 'b.ts'));
    execFileSync('mkfifo', [join(root, 'pipe.ts')]);
    // A listed folder that was replaced by a link.
    file('lib/b.ts', 'x');
    execFileSync('git', ['-C', root, '-c', 'core.fsmonitor=false', 'add', 'lib/b.ts', 'pipe.ts', 'endless.js'], {
      stdio: 'ignore',
    });
    rmSync(join(root, 'lib'), { recursive: true });
    symlinkSync(outside, join(root, 'lib'));

    expect([...(await buildLexicon(root, run)).forms.values()]).toEqual(['sourceMarker']);
    expect(existsSync(join(root, 'ran'))).toBe(false);
    rmSync(outside, { recursive: true });
  });
});

it.each([
  ['code', 'vscode'],
  ['Code.exe', 'vscode'],
  ['com.todesktop.230313mzl4w4u92', 'cursor'],
  ['vscodium', 'vscodium'],
  ['codeblocks', undefined],
])('the class %s is the editor %s', (cls, id) => expect(editorOf(cls)?.id).toBe(id));

it.each([
  ['● main.ts - shop - Visual Studio Code', 'shop'],
  ['shop — visual studio code', 'shop'],
  ['main.ts - my-shop - Code', ''],
  ['Visual Studio Code', ''],
])('the title "%s" names the folder "%s"', (title, folder) => {
  const editor = editorOf('code');
  expect(editor && folderFromTitle(title, editor)).toBe(folder);
});

it('reads the open folders from the editor’s storage, whatever else is in it', () => {
  const storage = {
    windowsState: {
      lastActiveWindow: { folder: 'file:///a%20b' },
      openedWindows: [{ folder: 'vscode-remote://x' }, 7],
    },
    backupWorkspaces: { folders: [{ folderUri: 'file:///c:/work' }, 'file:///a%20b', 'file:///%zz'] },
  };
  expect(editorFolders(storage)).toEqual(['/a b', 'c:/work']);
  expect(editorFolders(null)).toEqual([]);
});

describe('a dictation', () => {
  function codeWords({ cls = 'code', pane = root, idleS = 0, setting = true } = {}) {
    const log: string[] = [];
    const answer: Run = async (cmd, args, options) =>
      cmd === 'tmux'
        ? { ok: true, stdout: `${Math.floor(Date.now() / 1000) - idleS} ${pane}\n`, stderr: '', error: null }
        : run(cmd, args, options);
    const words = createCodeWords({
      platform: { id: 'linux', run: answer, focusedWindowTitle: async () => `${basename(root)} - Visual Studio Code` },
      pasteTargetClass: async () => cls,
      isTerminalClass: (name) => name === 'xterm',
      settings: () => ({ codeWords: setting }),
      logger: { info: (line) => void log.push(String(line)), warn() {} },
      background: (_what, work) => void work(),
    });
    return { words, log };
  }

  beforeEach(() => {
    file('main.ts', 'getUserById');
    vi.stubEnv('XDG_CONFIG_HOME', join(root, '.config'));
    const storage = { windowsState: { lastActiveWindow: { folder: `file://${root}` } } };
    file('.config/Code/User/globalStorage/storage.json', JSON.stringify(storage));
  });

  it.each([['code'], ['xterm']])('into %s has the names once they are ready, for two minutes', async (cls) => {
    const { words, log } = codeWords({ cls });
    words.prepareCodeWords();
    expect(words.apply('get user by id').names).toEqual([]);
    await vi.waitFor(() => expect(log[0]).toMatch(/^code words: 1 names from 1 files of project-\w+ in \d+ ms$/), 5000);
    expect(words.apply('get user by id')).toEqual({ text: 'getUserById', names: ['getUserById'] });
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 121_000 });
    expect(words.apply('get user by id').text).toBe('get user by id');
  });

  it('knows the names at once when the project was read while the person spoke', async () => {
    const { words, log } = codeWords();
    words.readAhead();
    await vi.waitFor(() => expect(log).toHaveLength(1), 5000);
    expect(words.apply('get user by id').names).toEqual([]);
    words.prepareCodeWords();
    await vi.waitFor(() => expect(words.apply('get user by id').text).toBe('getUserById'), 5000);
    expect(log).toHaveLength(1);
  });

  it.each([
    ['into another program', { cls: 'gedit' }],
    ['into an idle multiplexer', { cls: 'xterm', idleS: 70 }],
    ['in the home folder', { cls: 'xterm', pane: process.env.HOME ?? '/' }],
    ['with the setting off', { setting: false }],
  ])('%s looks at no files', async (_name, options) => {
    const { words, log } = codeWords(options);
    words.prepareCodeWords();
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(log).toEqual([]);
  });
});
