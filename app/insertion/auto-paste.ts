import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { InputResult, Missing, PlatformAdapter } from '../platform/contract';
import type { AppTag } from '../shared/records';
import type { TextInsertion } from './insert';

const ICON_WAIT_MS = 350;
const PANE_ACTIVE_S = 15;

export interface AutoPastePorts {
  insertion: Pick<TextInsertion, 'insertDictated' | 'pasteTargetClass'>;
  platform: Pick<PlatformAdapter, 'id' | 'focusedAppId' | 'focusedWindowTitle' | 'tmuxActiveCommand'>;
  settings(): { readonly codeWords?: boolean };
  logger: Pick<Logger, 'info' | 'warn'>;
  apps: {
    appOfClass(cls: string): AppTag | null;
    isTerminalClass(cls: string): boolean;
    macBundlePath(id: string): string;
    rememberHistoryApp(historyId: string | null | undefined, app: AppTag): void;
  };
  icons: {
    terminalApp(title: string): AppTag | null;
    commandApp(command: string): AppTag | null;
    warmMac(ids: string[], options: { bundlePath(id: string): string; timeoutMs: number }): Promise<void>;
  };
  codeWords: {
    editorOf(cls: string): unknown;
    apply(text: string): { text: string; names: string[] };
  };
  /** Tells the main window that the text waits on the clipboard. */
  pasteError(): void;
}

/** How an automatic paste ended. `app` is where the text went, if it has a name. */
export interface PasteOutcome {
  tried: boolean;
  ok: boolean;
  method: string;
  app: AppTag | null;
  /** Why nothing was pasted, where it can be told. */
  missing?: Missing;
  /** Fulfilled if it turns out that no field had the caret. The text waits on the clipboard then. */
  missed?: Promise<void>;
}

export type AutoPaste = ReturnType<typeof createAutoPaste>;

/** The paste of a finished dictation: it also finds out, and remembers, which program the text went into. */
export function createAutoPaste(ports: AutoPastePorts) {
  const { insertion, platform, logger, apps, icons, codeWords } = ports;
  let busy = 0;

  const isTerminal = (app: AppTag | null) => apps.isTerminalClass(app?.cls ?? '');

  async function targetApp(): Promise<AppTag | null> {
    const cls = await (platform.focusedAppId?.() ?? insertion.pasteTargetClass()).catch(() => '');
    const app = apps.appOfClass(cls);
    return app?.cls?.includes('murvo') ? null : app;
  }

  function withCodeWords(text: string, app: AppTag | null): string {
    if (!app || ports.settings().codeWords === false) return text;
    if (!isTerminal(app) && !codeWords.editorOf(app.cls ?? '')) return text;
    try {
      const written = codeWords.apply(text);
      if (written.names.length === 0) return text;
      logger.info(`code words: ${written.names.length} name(s) written as in the code`);
      return written.text;
    } catch {
      return text;
    }
  }

  async function insert(text: string, missed: () => void): Promise<InputResult> {
    busy++;
    try {
      return await insertion.insertDictated(text, missed);
    } catch (failure) {
      return { ok: false, method: 'none', error: reasonOf(failure) };
    } finally {
      busy--;
    }
  }

  /** A terminal's text goes to whatever runs in it. Asked after the paste: it is only a name. */
  async function agentIn(pasted: boolean): Promise<AppTag | null> {
    const title = await platform.focusedWindowTitle().catch(() => '');
    const titled = title ? icons.terminalApp(title) : null;
    if (titled || !pasted) return titled;
    const command = await platform.tmuxActiveCommand?.(PANE_ACTIVE_S).catch(() => null);
    return command ? icons.commandApp(command) : null;
  }

  /** `historyId` is the journal's id, where there is one yet. */
  async function autoPaste(text: string, historyId?: string | null): Promise<PasteOutcome> {
    if (!text.trim()) return { tried: false, ok: false, method: '', app: null };
    let app = await targetApp();
    let tellMissed = () => {};
    const missed = new Promise<void>((resolve) => {
      tellMissed = resolve;
    });
    const result = await insert(withCodeWords(text, app), tellMissed);
    if (isTerminal(app)) app = (await agentIn(result.ok)) ?? app;

    if (!result.ok) {
      logger.warn(`auto-paste failed (${result.method}): ${result.error || 'unknown'}`);
      ports.pasteError();
    } else if (app) {
      apps.rememberHistoryApp(historyId, app);
      if (platform.id === 'darwin') {
        await icons
          .warmMac([app.cls ?? ''], { bundlePath: apps.macBundlePath, timeoutMs: ICON_WAIT_MS })
          .catch(() => {});
      }
    }
    return {
      tried: true,
      ok: result.ok,
      method: result.method,
      app,
      missed,
      ...(result.missing && { missing: result.missing }),
    };
  }

  return {
    autoPaste,
    /** The automatic pastes in flight. */
    busy: () => busy,
  };
}
