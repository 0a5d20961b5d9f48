/*
 * Finds the project folder that a code editor's window has open. The window class picks the
 * editor, the title gives the folder's name, and the editor's own storage file gives the full
 * paths among which that name is looked up. An unknown editor, a title of another shape, an
 * unreadable file or a folder that is gone all end in an empty string.
 */
import { statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { isRecord } from '../core/records';
import { type CodeEditor, codeEditorOf } from '../platform/window-kinds';

export interface Editor {
  id: CodeEditor;
  /** The editor's data folder. */
  dir: string;
  /** What its window titles end with. */
  app: string;
}

const EDITORS: Readonly<Record<CodeEditor, Editor>> = {
  cursor: { id: 'cursor', dir: 'Cursor', app: 'Cursor' },
  windsurf: { id: 'windsurf', dir: 'Windsurf', app: 'Windsurf' },
  vscodium: { id: 'vscodium', dir: 'VSCodium', app: 'VSCodium' },
  vscode: { id: 'vscode', dir: 'Code', app: 'Visual Studio Code' },
};

export function editorOf(cls: string): Editor | null {
  const id = codeEditorOf(cls);
  return id && EDITORS[id];
}

/** Titles read "file - folder - editor" or "folder - editor". */
export function folderFromTitle(title: string, editor: Editor): string {
  // A dash parts the title only with blanks on both sides, so "● a.ts - my-app - Cursor" keeps
  // "my-app" whole and yields it as the folder.
  const pieces = title
    .split(/\s+[-–—]\s+/)
    .map((piece) => piece.replace(/^\s*[●•*]\s+/, '').trim())
    .filter(Boolean);
  const [folder, app] = pieces.slice(-2);
  return folder && app?.toLowerCase() === editor.app.toLowerCase() ? folder : '';
}

interface Machine {
  platform: NodeJS.Platform;
  home: string;
  env: Readonly<Record<string, string | undefined>>;
}

const thisMachine = (): Machine => ({ platform: process.platform, home: homedir(), env: process.env });

export function editorDataDir({ dir }: Editor, { platform, home, env } = thisMachine()): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', dir);
  // An empty variable falls back to the default folder just as a missing one does.
  if (platform === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), dir);
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), dir);
}

export function uriToPath(uri: unknown): string {
  if (typeof uri !== 'string' || !uri.startsWith('file://')) return '';
  try {
    return decodeURIComponent(uri.slice('file://'.length)).replace(/^\/(?=[A-Za-z]:)/, '');
  } catch {
    return '';
  }
}

/** The folders of the editor's windows, as its own storage file knows them. */
export function editorFolders(storage: unknown): string[] {
  const record = (value: unknown) => (isRecord(value) ? value : {});
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  const windows = record(record(storage).windowsState);
  // The last active window comes first and the set keeps that order, so of two folders with the
  // same name editorProject takes the one used last.
  const uris = [
    record(windows.lastActiveWindow).folder,
    ...list(windows.openedWindows).map((window) => record(window).folder),
    ...list(record(record(storage).backupWorkspaces ?? windows.backupWorkspaces).folders).map((folder) =>
      isRecord(folder) ? folder.folderUri : folder,
    ),
  ];
  return [...new Set(uris.map(uriToPath).filter(Boolean))];
}

/** The project open in an editor's window; "" when it cannot be told. */
export async function editorProject(cls: string, title: string, machine = thisMachine()): Promise<string> {
  const editor = editorOf(cls);
  const folder = editor && folderFromTitle(title, editor).toLowerCase();
  if (!editor || !folder) return '';
  try {
    const file = join(editorDataDir(editor, machine), 'User', 'globalStorage', 'storage.json');
    const folders = editorFolders(JSON.parse(await readFile(file, 'utf8')));
    const root = folders.find((path) => basename(path).toLowerCase() === folder);
    return root && isFolder(root) ? root : '';
  } catch {
    return '';
  }
}

/**
 * A missing path gives undefined and so false; other failures of the lookup still throw, which
 * editorProject catches.
 */
export function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
