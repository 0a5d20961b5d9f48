import { setTimeout as pause } from 'node:timers/promises';
import type { AppInfo, Run, RunningApp } from './contract';

const LSAPPINFO = '/usr/bin/lsappinfo';
const TIMEOUT_MS = 1500;
const OPEN_TIMEOUT_MS = 3000;
const FRONT_CHECKS = 30;
const FRONT_CHECK_MS = 50;
const ASKED = ['bundleid', 'name', 'bundlepath', 'pid', 'applicationtype'].flatMap((key) => ['-only', key]);

/** One application as `lsappinfo info` prints it. */
export function parseInfo(text: string): Omit<RunningApp, 'key' | 'asn'> {
  const value = (key: string) => new RegExp(`"${key}"="([^"]*)"`).exec(text)?.[1] ?? '';
  return {
    id: value('CFBundleIdentifier'),
    name: value('LSDisplayName'),
    path: value('LSBundlePath'),
    type: value('ApplicationType'),
    pid: Number(/"pid"=(\d+)/.exec(text)?.[1] ?? 0),
  };
}

/** What runs and what is in front on macOS. A bundle identifier in lower case stands for a window class there. */
export function createDarwinApps(run: Run) {
  /** Every application that was looked up in this run. */
  const seen = new Map<string, AppInfo>();
  let frontPid = 0;

  async function ask(...args: string[]): Promise<string> {
    const { ok, stdout } = await run(LSAPPINFO, args, { timeoutMs: TIMEOUT_MS });
    return ok ? stdout : '';
  }

  async function lookUp(asn: string): Promise<RunningApp | null> {
    const app = parseInfo(await ask('info', ...ASKED, asn));
    if (!app.id) return null;
    const key = app.id.toLowerCase();
    const { id, name, path, pid } = app;
    seen.set(key, { id, name, path, pid });
    return { ...app, key, asn };
  }

  /** With its closing colon, like the numbers of the list: they are compared as texts. */
  const frontmostAppId = async () => /ASN:[0-9a-fx-]+:/i.exec(await ask('front'))?.[0] ?? '';

  return {
    frontmostAppId,

    async focusedWindowClass(): Promise<string> {
      const asn = await frontmostAppId();
      const app = asn ? await lookUp(asn) : null;
      if (!app) return '';
      frontPid = app.pid;
      return app.key;
    },

    /** Of the application that `focusedWindowClass` saw last; 0 before. */
    frontPid: () => frontPid,

    appInfo: (id: string): AppInfo | null => seen.get(id.toLowerCase()) ?? null,

    /** From front to back, an application once, and never this program. */
    async listApps(): Promise<RunningApp[]> {
      const listed = (await ask('visibleProcessList')).match(/ASN:0x[0-9a-f]+-0x[0-9a-f]+/gi) ?? [];
      const apps = await Promise.all([...new Set(listed)].map((asn) => lookUp(`${asn}:`)));
      const kept = new Map<string, RunningApp>();
      for (const app of apps) {
        if (app?.type !== 'Foreground' || app.pid === process.pid || app.key.includes('murvo')) continue;
        if (!kept.has(app.key)) kept.set(app.key, app);
      }
      return [...kept.values()];
    },

    /** True once the application is in front. */
    async activateApp(asn: string, id: string): Promise<boolean> {
      const { ok } = await run('/usr/bin/open', ['-b', id], { timeoutMs: OPEN_TIMEOUT_MS });
      for (let check = 0; ok && check < FRONT_CHECKS; check++) {
        if ((await frontmostAppId()) === asn) return true;
        await pause(FRONT_CHECK_MS);
      }
      return false;
    },
  };
}
