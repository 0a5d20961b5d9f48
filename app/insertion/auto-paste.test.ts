import { expect, it, vi } from 'vitest';
import { type AutoPastePorts, createAutoPaste } from './auto-paste';

const TERMINAL = { name: 'Terminal', cls: 'xterm' };
const CLAUDE = { name: 'Claude Code', cls: 'claude-code' };

function paster({ cls = 'xterm', title = 'bash', pane = 'vim', fails = false } = {}) {
  const remembered: unknown[] = [];
  const inserted: string[] = [];
  const pasteError = vi.fn();
  const agent = (text: string) => (text.includes('claude') ? CLAUDE : null);
  const ports: AutoPastePorts = {
    insertion: {
      pasteTargetClass: async () => cls,
      insertDictated: async (text) => {
        inserted.push(text);
        return fails ? { ok: false, method: 'none' } : { ok: true, method: 'xtest' };
      },
    },
    platform: { id: 'linux', focusedWindowTitle: async () => title, tmuxActiveCommand: async () => pane },
    settings: () => ({}),
    logger: { info() {}, warn() {} },
    apps: {
      appOfClass: (name) => (name ? { name: name === 'xterm' ? 'Terminal' : name, cls: name } : null),
      isTerminalClass: (name) => name === 'xterm',
      macBundlePath: () => '',
      rememberHistoryApp: (id, app) => void remembered.push([id, app.name]),
    },
    icons: { terminalApp: agent, commandApp: agent, warmMac: async () => {} },
    codeWords: {
      editorOf: (name) => (name === 'code' ? {} : null),
      apply: () => ({ text: 'getUser', names: ['getUser'] }),
    },
    pasteError,
  };
  return { ...createAutoPaste(ports), remembered, inserted, pasteError };
}

it.each([
  ['a terminal', {}, TERMINAL, 'getUser'],
  ['an agent that the title shows', { title: 'claude - work' }, CLAUDE, 'getUser'],
  ['an agent in a multiplexer pane', { pane: 'claude' }, CLAUDE, 'getUser'],
  ['a code editor', { cls: 'code' }, { name: 'code', cls: 'code' }, 'getUser'],
  ['any other program', { cls: 'gedit' }, { name: 'gedit', cls: 'gedit' }, 'get user'],
  ['a window of our own, which stays unnamed', { cls: 'murvo' }, null, 'get user'],
])('pastes into %s', async (_name, options, app, text) => {
  const { autoPaste, remembered, inserted } = paster(options);
  expect(await autoPaste('get user', 'id')).toMatchObject({ tried: true, ok: true, method: 'xtest', app });
  expect(inserted).toEqual([text]);
  expect(remembered).toEqual(app ? [['id', app.name]] : []);
});

it('says so when the text could not be pasted', async () => {
  const { autoPaste, remembered, pasteError } = paster({ fails: true });
  expect(await autoPaste('hello', 'id')).toMatchObject({ ok: false, app: TERMINAL });
  expect(pasteError).toHaveBeenCalledOnce();
  expect(remembered).toEqual([]);
});
