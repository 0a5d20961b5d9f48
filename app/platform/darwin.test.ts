/*
 * Checks the macOS adapter against a made-up system, so that no real key is posted and no real
 * program is started. `mac()` builds an adapter whose programs answer from a table, and hands back
 * the spies, the command lines that ran and the log. A test sets a table entry or a spy, calls the
 * adapter and compares results, commands and log lines. Each `mac()` has state of its own, which
 * matters because the adapter remembers the application in front and whether the prompt was shown.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { PlatformContext, RunResult } from './contract';
import { createDarwinAdapter, type DarwinSystem } from './darwin';

afterEach(() => void vi.unstubAllEnvs());

const SAFARI = 'ASN:0x0-0x34034:';
/**
 * Imitates one answer of `lsappinfo info`, a `"key"=value` pair on each line. `type` lets a test
 * make a program that the list has to leave out.
 */
const info = (id: string, pid: number, type = 'Foreground') =>
  `"CFBundleIdentifier"="${id}"\n"LSDisplayName"="The ${id}"\n"LSBundlePath"="/Applications/${id}.app"\n` +
  `"pid"=${pid}\n"ApplicationType"="${type}"\n`;

/** A Mac whose programs print what `prints` holds for the start of their command line. */
function mac(prints: Record<string, string> = {}) {
  const ran: string[] = [];
  const log: string[] = [];
  const note = (line: unknown) => void log.push(String(line));
  const input = {
    available: vi.fn(() => true),
    sendChord: vi.fn((): { ok: boolean; error?: string } => ({ ok: true })),
    sendUndo: vi.fn((): { ok: boolean; error?: string } => ({ ok: true })),
    typeText: vi.fn(async (): Promise<{ ok: boolean; error?: string }> => ({ ok: true })),
    focusedWindowTitle: vi.fn((pid: number) => `title of ${pid}`),
    startFnWatch: vi.fn(() => ({ ok: true })),
    stopFnWatch: vi.fn(),
  };
  // The first entry whose key begins the command line wins. An empty string is an answer too, so
  // `{ osascript: '' }` means success without output, and only a missing entry means failure.
  const answer = (line: string) => Object.entries(prints).find(([start]) => line.startsWith(start))?.[1];
  const system: DarwinSystem = {
    input,
    run: async (cmd, args, { timeoutMs } = {}): Promise<RunResult> => {
      const line = [cmd, ...args].join(' ');
      // A timeout is written behind the command, as in ` <1500`, so that comparing lines checks it
      // as well.
      ran.push(`${line}${timeoutMs ? ` <${timeoutMs}` : ''}`);
      const stdout = answer(line);
      return {
        ok: stdout !== undefined,
        stdout: stdout ?? '',
        stderr: '',
        error: stdout === undefined ? 'failed' : null,
      };
    },
    hasBinary: () => true,
    // The keys double as the files that exist: the entry for `/usr/local/bin/tmux` both makes the
    // program findable and answers its commands.
    isFile: (path) => path in prints,
    startPlayer: (cmd, args) => void ran.push([cmd, ...args].join(' ')),
    // `expect.fail` throws, which is how `output` has to report a failing program.
    output: (cmd, args) => answer([cmd, ...args].join(' ')) ?? expect.fail('not there'),
  };
  const shell = {
    mac: { isTrustedForAccessibility: vi.fn(() => true) },
    loginItem: { set: vi.fn() },
    desktop: { openExternal: vi.fn(async () => true) },
  };
  // The cast lets a partial context through; an adapter method that needs more of it than this
  // would meet `undefined`.
  const ctx = { logger: { info: note, warn: note }, appDir: '/app', shell } as unknown as PlatformContext;
  return { adapter: createDarwinAdapter(ctx, system), input, shell, ran, log };
}

describe('applications', () => {
  it('knows the one in front and what it has seen of it', async () => {
    const { adapter, ran } = mac({
      '/usr/bin/lsappinfo front': `[ ${SAFARI} ]\n`,
      '/usr/bin/lsappinfo info': info('com.apple.Safari', 41),
    });
    // Nothing has asked for the front application yet, so there is neither a pid to read a title
    // from nor a remembered entry.
    expect([await adapter.focusedWindowTitle(), adapter.appInfo?.('com.apple.safari')]).toEqual(['', null]);
    // This call does the looking; the title and the details below come from what it stored.
    expect(await adapter.focusedWindowClass()).toBe('com.apple.safari');
    expect(await adapter.focusedWindowTitle()).toBe('title of 41');
    // The lookup ignores case, while the stored id keeps the spelling that the system gave.
    expect(adapter.appInfo?.('COM.apple.Safari')).toEqual({
      ...{ id: 'com.apple.Safari', name: 'The com.apple.Safari', pid: 41 },
      path: '/Applications/com.apple.Safari.app',
    });
    // Two commands in all: neither the title nor `appInfo` started a program.
    expect(ran).toEqual([
      '/usr/bin/lsappinfo front <1500',
      '/usr/bin/lsappinfo info -only bundleid -only name -only bundlepath -only pid -only applicationtype ' +
        `${SAFARI} <1500`,
    ]);
  });

  it('lists ordinary ones from front to back, each once, and never itself', async () => {
    // The second row repeats the first in other letter case, the third is not a Foreground
    // program, the fourth and fifth stand for the program itself, and the sixth is an empty
    // answer. Rows 0 and 6 remain.
    const rows = [
      info('com.apple.Safari', 41),
      info('com.apple.safari', 42),
      info('com.agent', 43, 'UIElement'),
      info('app.Murvo', 44),
      info('org.other', process.pid),
      '',
      info('com.apple.Notes', 46),
    ];
    // Index 0 gives `ASN:0x0-0x1a` and index 6 gives `ASN:0x0-0x7a`. The list prints `-"name":`
    // after it, and the adapter has to ask with a plain colon instead.
    const asn = (index: number) => `ASN:0x0-0x${index + 1}a`;
    const listed = rows.map((_, index) => `${asn(index)}-"name":`).join(' ');
    const command =
      '/usr/bin/lsappinfo info -only bundleid -only name -only bundlepath -only pid -only applicationtype';
    const prints = Object.fromEntries(rows.map((row, index) => [`${command} ${asn(index)}:`, row]));
    // The list is printed twice over, so a program named again must not appear again.
    const { adapter } = mac({ ...prints, '/usr/bin/lsappinfo visibleProcessList': `${listed} ${listed}` });
    const apps = await adapter.listApps?.();
    expect(apps?.map((app) => [app.asn, app.key])).toEqual([
      [`${asn(0)}:`, 'com.apple.safari'],
      [`${asn(6)}:`, 'com.apple.notes'],
    ]);
  });

  it('comes to the front or not', async () => {
    const { adapter } = mac({ '/usr/bin/open -b com.apple.Safari': '', '/usr/bin/lsappinfo front': SAFARI });
    expect(await adapter.activateApp?.(SAFARI, 'com.apple.Safari')).toBe(true);
    // No entry answers for `com.none`, so opening it fails although Safari is still reported in
    // front.
    expect(await adapter.activateApp?.(SAFARI, 'com.none')).toBe(false);
  });
});

describe('input', () => {
  it.each([
    ['cmd+v', '"v" using command down'],
    ['cmd+shift+v', '"v" using {command down, shift down}'],
  ])('falls back to System Events for %s', async (chord, script) => {
    const { adapter, input, ran, log } = mac({ osascript: '' });
    // The native way succeeds first; that it started no program shows below, where `ran` holds the
    // fallback's single line.
    expect(await adapter.sendChord(chord)).toEqual({ ok: true, method: 'cgevent' });
    input.sendChord.mockReturnValue({ ok: false, error: 'no tap' });
    expect(await adapter.sendChord(chord)).toEqual({ ok: true, method: 'osascript', error: null });
    expect(ran).toEqual([`osascript -e tell application "System Events" to keystroke ${script}`]);
    expect(log).toEqual(['CGEventPost injection failed: no tap']);
  });

  it('hands typed text over as data, never as script', async () => {
    const { adapter, input, ran } = mac();
    // There is no entry for `osascript`, so the fallback fails as well; what counts is the command
    // line that it tried.
    input.typeText.mockResolvedValue({ ok: false });
    expect(await adapter.typeText('a"b\\\n')).toEqual({ ok: false, method: 'osascript-type', error: 'failed' });
    // The quote, the backslash and the line break each arrive escaped inside one AppleScript
    // string. `String.raw` keeps the backslashes here as they were sent.
    expect(ran).toEqual([String.raw`osascript -e tell application "System Events" to keystroke "a\"b\\\n" <30000`]);
  });

  it('has no second way to undo', async () => {
    // `osascript` would succeed here, so the empty `ran` proves that it was not tried.
    const { adapter, input, ran } = mac({ osascript: '' });
    input.sendUndo.mockReturnValue({ ok: false, error: 'no tap' });
    expect(await adapter.sendUndo()).toEqual({ ok: false, method: 'none', error: 'no tap' });
    expect(ran).toEqual([]);
  });
});

describe('the Accessibility grant', () => {
  it('shows the system prompt once, and the settings each time', () => {
    const { adapter, shell, log } = mac();
    const { isTrustedForAccessibility: trusted } = shell.mac;
    // The first request throws and does not count as a prompt shown, so the second asks with
    // `true` again and only the third with `false`.
    trusted.mockImplementationOnce(() => expect.fail('no'));
    expect([1, 2, 3].map(() => adapter.grant.request())).toEqual([false, true, true]);
    expect(trusted.mock.calls).toEqual([[true], [true], [false]]);
    expect(shell.desktop.openExternal).toHaveBeenCalledTimes(3);
    expect(log).toEqual(['accessibility prompt failed: no']);
  });

  it('decides about pasting and the fn key', () => {
    const { adapter, input, shell } = mac();
    const handlers = { onDown() {}, onUp() {} };
    expect([adapter.environment({ globalKeysActive: false }).canPaste, adapter.startPushToTalk(handlers)]).toEqual([
      true,
      true,
    ]);
    shell.mac.isTrustedForAccessibility.mockReturnValue(false);
    expect([adapter.environment({ globalKeysActive: true }).canPaste, adapter.startPushToTalk(handlers)]).toEqual([
      false,
      false,
    ]);
    // One call, from the trusted round: without the grant the adapter refuses before it reaches
    // the watch.
    expect(input.startFnWatch).toHaveBeenCalledTimes(1);
  });
});

it('finds tmux where package managers put it, and the pane used last', async () => {
  const now = Math.floor(Date.now() / 1000);
  // Two clients share the newest time and the first of them wins; the line without a time is
  // passed over. An age of 5 seconds lies within the limit of 10 but not within 2.
  const { adapter, ran } = mac({
    '/usr/local/bin/tmux': `${now - 30} vim\n${now - 5} nvim\n${now - 5} zsh\nnonsense\n`,
  });
  expect(await adapter.tmuxActiveCommand?.(10)).toBe('nvim');
  expect(await adapter.tmuxActiveCommand?.(2)).toBeNull();
  expect(ran[0]).toBe('/usr/local/bin/tmux list-clients -F #{client_activity} #{pane_current_command} <800');
  // Without any tmux file the answer is an empty list, not an error.
  expect(await mac().adapter.tmuxClientCommands?.()).toEqual([]);
});

it("plays its own cue, or the system's where it is missing", () => {
  // Only the first cue has a file. The second has a system sound to take its place, and the third
  // has neither, so its own path goes to the player regardless.
  const { adapter, ran } = mac({ '/app/sounds/start.wav': '' });
  for (const name of ['start.wav', 'stop.wav', 'other.wav']) adapter.playSound(name);
  expect(ran).toEqual([
    'afplay /app/sounds/start.wav',
    'afplay /System/Library/Sounds/Bottle.aiff',
    'afplay /app/sounds/other.wav',
  ]);
});

it('reads the id of the machine', () => {
  const { adapter } = mac({ 'ioreg -rd1 -c IOPlatformExpertDevice': '  "IOPlatformUUID" = "AB-12"\n' });
  expect(adapter.machineId()).toBe('AB-12');
  // With no entry for `ioreg`, `output` throws, and the adapter answers with an empty id and a log
  // line.
  const without = mac();
  expect(without.adapter.machineId()).toBe('');
  expect(without.log).toEqual(['could not read IOPlatformUUID: not there']);
});
