import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createBackground } from '../core/background';
import type { Clip } from '../core/store';
import { createClipboardHistory } from './clipsync-history';

let userData = '';

/** The account's clips on the service, which may be away. */
function createService() {
  const service = {
    items: [] as { text: string; created_at: string }[],
    down: false,
    pushed: [] as string[],
    /** Requests wait for it before anything happens to them. */
    gate: Promise.resolve(),
    add(text: string) {
      service.items = [{ text, created_at: new Date().toISOString() }, ...service.items.filter((i) => i.text !== text)];
    },
    api: {
      clipboard: async () => {
        const { items } = service;
        await service.gate;
        if (service.down) throw new Error('network error');
        return { items };
      },
      clipboardPush: async (_base: string, _token: string, text: string) => {
        await service.gate;
        if (service.down) throw new Error('network error');
        service.pushed.push(text);
        service.add(text);
        return { items: service.items };
      },
      clipboardClear: async () => {
        if (service.down) throw new Error('network error');
        service.items = [];
        return {};
      },
    },
  };
  return service;
}

function start(service = createService(), options: { privateByDefault?: boolean; stored?: Clip[] } = {}) {
  const state = {
    settings: { apiBaseUrl: '', privateByDefault: options.privateByDefault ?? false },
    /** What is on the desktop's clipboard. */
    clipboard: '',
    stored: options.stored as Clip[] | undefined,
    token: 'token' as string | null,
    owner: 'ada' as string | null,
    owners: new Set(['ada']),
  };
  const logger = { warn() {} };
  const history = createClipboardHistory({
    logger,
    background: createBackground(logger),
    platform: { id: 'linux' },
    userData,
    apiClient: service.api,
    session: { token: () => state.token, owner: () => state.owner },
    settings: () => state.settings,
    owners: () => state.owners,
    store: {
      loadClipboard: () => state.stored ?? [],
      saveClipboard(clips) {
        state.stored = structuredClone([...clips]);
      },
      forgetClipboard() {
        state.stored = undefined;
      },
    },
    hasNews: () => true,
    readClipboardText: async () => state.clipboard,
    write({ text = '' }) {
      state.clipboard = text;
    },
    copy: async () => {},
    tray: { refresh() {}, isOwn: () => true },
  });
  return {
    history,
    state,
    texts: () => history.clipboardHistory().map(({ text }) => text),
    recent: async () => history.requests['clipboard-recent'](undefined),
    forget: async () => history.requests['clipboard-forget'](undefined),
    async copy(text: string) {
      state.clipboard = text;
      await vi.advanceTimersByTimeAsync(1500);
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  userData = mkdtempSync(path.join(os.tmpdir(), 'murvo-clips-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(userData, { recursive: true });
});

describe('the clipboard’s history', () => {
  it('keeps each text once, the last one on top, and shares it', async () => {
    const service = createService();
    const { history, state, texts, copy } = start(service);
    history.startClipboardWatch();
    for (const text of ['one', 'one ', 'two', 'x'.repeat(2001), '', 'two', 'one']) await copy(text);
    expect(texts()).toEqual(['one', 'two']);
    expect(service.pushed).toEqual(['one', 'two', 'one']);
    expect(state.stored?.map(({ text }) => text)).toEqual(['one', 'two']);
  });

  it('begins with the last run’s, and with those of other devices', async () => {
    const service = createService();
    service.add('from the phone');
    const { history, state, texts } = start(service, { stored: [{ text: 'yesterday', at: 5 }] });
    state.token = null;
    history.startClipboardWatch();
    expect(texts()).toEqual(['yesterday']);
    // The session is restored after the watch has begun.
    state.token = 'token';
    await vi.advanceTimersByTimeAsync(1);
    expect(texts()).toEqual(['from the phone', 'yesterday']);
  });

  it('shows and forgets nobody else’s, and keeps them until they are back', async () => {
    const { history, state, texts, copy, forget } = start(undefined, {
      stored: [{ text: 'of an older version', at: 5 }],
    });
    history.startClipboardWatch();
    await copy('ada’s');
    state.owner = null;
    expect(texts()).toEqual([]);
    await copy('nobody’s');
    state.owner = 'bob';
    for (let count = 0; count < 20; count++) await copy(`bob’s ${count}`);
    expect(texts()).toHaveLength(20);
    expect(texts().at(-1)).toBe('bob’s 0');
    await forget();
    expect(texts()).toEqual([]);

    const next = start(undefined, { stored: state.stored ?? [] });
    next.state.owner = 'bob';
    next.history.startClipboardWatch();
    // It has been there since the last run.
    await next.copy('ada’s');
    expect(next.texts()).toEqual([]);
    next.state.owner = 'ada';
    expect(next.texts()).toEqual(['ada’s', 'of an older version']);
  });

  it('shows none of an older version where somebody else may have copied them, nor takes them up anew', async () => {
    const service = createService();
    const { history, state, texts, copy } = start(service, { stored: [{ text: 'ada’s or bob’s', at: 5 }] });
    state.owners.add('bob');
    service.add('ada’s');
    history.startClipboardWatch();
    await copy('ada’s or bob’s');
    expect([texts(), service.pushed]).toEqual([['ada’s'], []]);
  });

  it('gives nothing away in private mode', async () => {
    const service = createService();
    const { history, state, recent, copy } = start(service, {
      privateByDefault: true,
      stored: [{ text: 'old', at: 5 }],
    });
    history.startClipboardWatch();
    await copy('secret');
    expect(await recent()).toEqual(['secret']);
    expect([service.pushed, state.stored]).toEqual([[], undefined]);
  });

  it('misses no copy that another one follows soon, and takes a growing selection once', async () => {
    const { history, state, texts } = start();
    for (const [text, ms] of [
      ['one', 300],
      ['tw', 16],
      ['two', 300],
      ['three', 300],
    ] as const) {
      state.clipboard = text;
      history.copied();
      await vi.advanceTimersByTimeAsync(ms);
    }
    expect(texts()).toEqual(['three', 'two', 'one']);
  });

  it.each([
    ['in the middle', 700],
    ['never', 1499],
  ])('leaves out what the program inserts, when the watch meets it %s', async (_name, wait) => {
    const { history, state, texts, copy } = start();
    history.startClipboardWatch();
    await copy('the person’s');
    await vi.advanceTimersByTimeAsync(1500 - wait);
    history.writeOwnClipboard({ text: 'dictated' });
    await vi.advanceTimersByTimeAsync(1200);
    history.writeOwnClipboard({ text: 'the person’s' });
    await vi.advanceTimersByTimeAsync(3000);
    expect(texts()).toEqual(['the person’s']);
    state.clipboard = 'dictated';
    await vi.advanceTimersByTimeAsync(1500);
    expect(texts()).toEqual(['dictated', 'the person’s']);
  });

  it('leaves it out also when the desktop takes it late, after a fresh copy', async () => {
    const { history, state, texts, copy } = start();
    history.startClipboardWatch();
    history.writeOwnClipboard({ text: 'dictated' });
    await copy('just copied');
    state.clipboard = 'dictated';
    await vi.advanceTimersByTimeAsync(1500);
    expect(texts()).toEqual(['just copied']);
  });
});

describe('what was forgotten', () => {
  it('never comes back from a service that did not hear of it', async () => {
    const service = createService();
    const first = start(service);
    first.history.startClipboardWatch();
    await first.copy('password');
    service.down = true;
    await first.forget();
    await vi.advanceTimersByTimeAsync(1500);
    service.down = false;
    expect(await first.recent()).toEqual([]);
    expect(service.items).toEqual([]);
  });

  it('stays away after a restart too, and takes nothing newer along', async () => {
    const service = createService();
    const first = start(service);
    first.history.startClipboardWatch();
    await first.copy('password');
    service.down = true;
    await first.forget();
    await vi.advanceTimersByTimeAsync(1500);
    service.down = false;
    service.add('from the phone');

    const second = start(service);
    expect(await second.recent()).toEqual(['from the phone']);
    await vi.advanceTimersByTimeAsync(1);
    expect(service.items.map(({ text }) => text)).toContain('from the phone');
    expect(await second.recent()).toEqual(['from the phone']);
  });

  it('does not come back from the clipboard itself, which nobody had looked at yet', async () => {
    const { history, state, forget, copy, texts } = start(undefined, { stored: [{ text: 'password', at: 5 }] });
    state.clipboard = 'password';
    history.startClipboardWatch();
    await forget();
    await vi.advanceTimersByTimeAsync(3000);
    expect(texts()).toEqual([]);
    await copy('new');
    expect(texts()).toEqual(['new']);
  });

  it('does not come back with requests that were on their way', async () => {
    const service = createService();
    const { history, recent, forget, copy, texts } = start(service);
    history.startClipboardWatch();
    await copy('first');
    let open = () => {};
    service.gate = new Promise((resolve) => {
      open = resolve;
    });
    await copy('password');
    const pulled = recent();
    await forget();
    open();
    expect(await pulled).toEqual([]);
    await vi.advanceTimersByTimeAsync(1500);
    expect([texts(), service.items]).toEqual([[], []]);
  });
});
