import type { AppTag } from '../shared/records';
import { MAC_TERMINALS } from './window-kinds';

export type NamedApp = Required<Omit<AppTag, 'icon'>>;

export const UNKNOWN_COLOUR = '#6B7280';

export const TERMINAL = { name: 'Terminal', c: '#3C4148', l: '>' };
export const CLAUDE_CODE: NamedApp = { name: 'Claude Code', c: '#D97757', l: '✳', cls: 'claude-code' };
export const CODEX: NamedApp = { name: 'Codex', c: '#111111', l: '>', cls: 'codex' };

/** By exact bundle id: as a substring, "code" would make Xcode and iTerm2 VS Code. */
const MAC_APPS = new Map<string, [name: string, colour: string, letter: string]>([
  ['com.anthropic.claudefordesktop', ['Claude', '#D97757', '✳']],
  ['com.openai.codex', ['Codex', '#111111', '>']],
  ['com.openai.chat', ['ChatGPT', '#10A37F', 'C']],
  ['com.microsoft.vscode', ['VS Code', '#0078D4', 'V']],
  ['com.todesktop.230313mzl4w4u92', ['Cursor', '#111111', 'C']],
  ['com.apple.dt.xcode', ['Xcode', '#1575F9', 'X']],
  ['com.apple.safari', ['Safari', '#1E90FF', 'S']],
  ['com.google.chrome', ['Chrome', '#4285F4', 'C']],
  ['com.microsoft.edgemac', ['Edge', '#0078D7', 'E']],
  ['company.thebrowser.browser', ['Arc', '#FF5F57', 'A']],
  ['com.brave.browser', ['Brave', '#FB542B', 'B']],
  ['org.mozilla.firefox', ['Firefox', '#FF7139', 'F']],
  ['com.tinyspeck.slackmacgap', ['Slack', '#611F69', 'S']],
  ['ru.keepcoder.telegram', ['Telegram', '#2AABEE', 'T']],
  ['org.telegram.desktop', ['Telegram', '#2AABEE', 'T']],
  ['net.whatsapp.whatsapp', ['WhatsApp', '#25D366', 'W']],
  ['com.apple.mobilesms', ['Messages', '#34C759', 'M']],
  ['com.apple.mail', ['Mail', '#1E90FF', 'M']],
  ['com.apple.notes', ['Notes', '#F7C600', 'N']],
  ['com.apple.textedit', ['TextEdit', '#6B7280', 'T']],
  ['notion.id', ['Notion', '#111111', 'N']],
  ['md.obsidian', ['Obsidian', '#7C3AED', 'O']],
  ['com.microsoft.word', ['Word', '#2B579A', 'W']],
  ['us.zoom.xos', ['Zoom', '#2D8CFF', 'Z']],
  ['com.hnc.discord', ['Discord', '#5865F2', 'D']],
]);

/** Journal entries of other computers carry window classes and program names; here they mean this Mac's application. */
const FROM_PC = new Map([
  ['telegram', 'ru.keepcoder.telegram'],
  ['telegramdesktop', 'ru.keepcoder.telegram'],
  ['google-chrome', 'com.google.chrome'],
  ['chrome', 'com.google.chrome'],
  ['chromium', 'com.google.chrome'],
  ['msedge', 'com.microsoft.edgemac'],
  ['firefox', 'org.mozilla.firefox'],
  ['slack', 'com.tinyspeck.slackmacgap'],
  ['whatsapp', 'net.whatsapp.whatsapp'],
  ['code', 'com.microsoft.vscode'],
  ['discord', 'com.hnc.discord'],
  ['obsidian', 'md.obsidian'],
  ['zoom', 'us.zoom.xos'],
  ['winword', 'com.microsoft.word'],
]);

export function afterLastDot(key: string): string {
  return key.slice(key.lastIndexOf('.') + 1);
}

/** A program that no table knows. */
export function unknownApp(name: string, cls: string): NamedApp {
  const [first = '?'] = name;
  return { name: name || 'App', c: UNKNOWN_COLOUR, l: first.toUpperCase(), cls };
}

export function capitalised(text: string): string {
  const [first = ''] = text;
  return first.toUpperCase() + text.slice(first.length);
}

export function macApp(id: string, displayName?: string): NamedApp | null {
  const cls = id.toLowerCase();
  if (!cls) return null;
  const terminal = MAC_TERMINALS.get(cls);
  if (terminal) return { ...TERMINAL, name: terminal, cls };
  const known = MAC_APPS.get(cls);
  if (known) return { name: known[0], c: known[1], l: known[2], cls };
  return unknownApp(displayName || capitalised(afterLastDot(cls)) || 'App', cls);
}

export function macBundleId(key: string): string {
  const id = key.toLowerCase();
  const tail = id.includes('.') && !id.includes('com.') ? afterLastDot(id) : id;
  return FROM_PC.get(id) ?? FROM_PC.get(tail) ?? id;
}

/** macOS titles also show the agent's spinner, and there a mark alone could be anything. */
export function terminalApp(title: string, onMac = process.platform === 'darwin'): NamedApp | null {
  const marked = onMac ? /^\s*[✳✶✻✽✢·◐◑◒◓]\s/u : /^\s*✳/u;
  if (marked.test(title) || /claude code/i.test(title)) return CLAUDE_CODE;
  return /\bcodex\b/i.test(title) ? CODEX : null;
}

export function commandApp(command: string): NamedApp | null {
  const name = command.trim().toLowerCase();
  if (name === 'claude' || name === 'claude-code') return CLAUDE_CODE;
  return name.startsWith('codex') ? CODEX : null;
}
