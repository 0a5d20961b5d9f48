import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createAppIcons } from './app-icons';
import type { Run } from './contract';
import { commandApp, macApp, terminalApp } from './known-apps';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'icons-'));
});
afterEach(() => rmSync(home, { recursive: true }));

function file(path: string, content: string | Buffer) {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), content);
}

const png = (content: string | Buffer) => `data:image/png;base64,${Buffer.from(content).toString('base64')}`;

describe('on Linux', () => {
  const icons = () =>
    createAppIcons({
      folders: { entries: [join(home, 'mine'), join(home, 'system')], themes: [join(home, 'theme')], pixmaps: home },
    });

  it('finds the icon that belongs to a window class', () => {
    file('mine/editor.desktop', '[Desktop Entry]\nIcon=mine\nStartupWMClass=Editor\n[Desktop Action new]\nIcon=new\n');
    file('system/editor.desktop', '[Desktop Entry]\nIcon=theirs\nStartupWMClass=editor\n');
    file('system/org.gnome.Nautilus.desktop', '[Desktop Entry]\nName=Files\nIcon=files\n');
    file('system/chat.desktop', '[Desktop Entry]\nName=Chat\n[Desktop Action new]\nIcon=new\n');
    file('theme/48x48/apps/mine.png', 'small');
    file('theme/128x128/apps/mine.png', 'right');
    file('theme/scalable/apps/files.svg', '<svg/>');
    file('theme/128x128/apps/new.png', 'an action');

    const { iconFor } = icons();
    expect(iconFor('Editor')).toBe(png('right'));
    expect(iconFor('nautilus-window')).toBe(`data:image/svg+xml;base64,${btoa('<svg/>')}`);
    expect(iconFor('chat')).toBeNull();
  });

  it('takes files up to 300 KiB, and asks the disk once', () => {
    const largest = Buffer.alloc(300 * 1024, 1);
    file('system/fits.desktop', '[Desktop Entry]\nIcon=fits');
    file('system/huge.desktop', '[Desktop Entry]\nIcon=huge');
    file('fits.png', largest);
    file('theme/128x128/apps/huge.png', Buffer.concat([largest, largest]));
    file('theme/32x32/apps/huge.png', 'small');
    const { iconFor } = icons();
    expect([iconFor('fits'), iconFor('huge')]).toEqual([png(largest), null]);
    rmSync(join(home, 'theme'), { recursive: true });
    file('theme/128x128/apps/huge.png', 'small');
    expect(iconFor('huge')).toBeNull();
  });

  it('has marks of its own for terminals and the agents in them', () => {
    const { iconFor } = icons();
    const marks = ['Claude-Code', 'CODEX', 'windowsterminal', 'Gnome-terminal'].map(iconFor);
    expect(new Set(marks).size).toBe(3);
    expect(marks[2]).toMatch(/^data:image\/svg\+xml;base64,/);
  });
});

describe('on macOS', () => {
  function mac(run: Run) {
    const bundlePicture = vi.fn(async (path: string) => Buffer.from(path));
    return { icons: createAppIcons({ mac: { run, userData: home, bundlePicture } }), bundlePicture };
  }
  const spotlight: Run = async (_cmd, [query]) => ({
    ok: true,
    stdout: query === "kMDItemCFBundleIdentifier == 'com.microsoft.word'c" ? '/Applications/Word.app\n' : '',
    stderr: '',
    error: null,
  });

  it('makes icons ahead of time and keeps them for the next run', async () => {
    const first = mac(spotlight);
    expect(first.icons.iconFor('winword')).toBeNull();
    await first.icons.warmMac(['winword', 'com.microsoft.Word', "x' || '1'=='1"]);
    expect(first.icons.iconFor('WinWord')).toBe(png('/Applications/Word.app'));
    expect(first.bundlePicture).toHaveBeenCalledTimes(1);

    const next = mac(async () => ({ ok: false, stdout: '', stderr: '', error: 'gone' }));
    await next.icons.warmMac(['com.microsoft.word']);
    expect(next.icons.iconFor('com.microsoft.word')).toBe(png('/Applications/Word.app'));
  });

  it('does not wait for a slow search', async () => {
    let answer = () => {};
    const slow = new Promise<void>((resolve) => {
      answer = resolve;
    });
    const { icons } = mac((cmd, args) => slow.then(() => spotlight(cmd, args)));
    await icons.warmMac(['com.microsoft.word'], { timeoutMs: 20 });
    expect(icons.iconFor('com.microsoft.word')).toBeNull();
    answer();
    await vi.waitFor(() => expect(icons.iconFor('com.microsoft.word')).not.toBeNull());
  });
});

describe('names', () => {
  it.each([
    ['✳ fix the tests', false, 'Claude Code'],
    ['◐ fix the tests', false, undefined],
    ['◐ fix the tests', true, 'Claude Code'],
    ['✳fix', true, undefined],
    ['work — Claude Code', true, 'Claude Code'],
    ['my codex session', false, 'Codex'],
    ['codexify', false, undefined],
  ])('the terminal title "%s" (macOS: %s) shows %s', (title, onMac, name) => {
    expect(terminalApp(title, onMac)?.name).toBe(name);
  });

  it('knows agents by their command and Mac programs by their exact id', () => {
    expect([' Claude ', 'codex-cli', 'claude-code-x'].map((command) => commandApp(command)?.name)).toEqual([
      'Claude Code',
      'Codex',
      undefined,
    ]);
    expect(macApp('com.googlecode.iterm2')?.name).toBe('iTerm');
    expect(macApp('org.example.painter')).toEqual({
      name: 'Painter',
      c: '#6B7280',
      l: 'P',
      cls: 'org.example.painter',
    });
  });
});
