import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ask } from '../kit/ask';
import { createSupport, type SupportPorts } from './support';
import { answeredLater, bridge, keptNowhere, REFUSED } from './testing';
import { createUnsent } from './unsent';

let isChatOpen: boolean;
let isInSight: boolean;

function newSupport(api: object, kept = keptNowhere) {
  const asked = { thread: 0, unread: 0 };
  const support = createSupport({
    api: bridge<SupportPorts['api']>({
      async supportThread() {
        asked.thread++;
        return { ok: true, body: { messages: [{ id: String(asked.thread) }] } };
      },
      async supportUnread() {
        asked.unread++;
        return { ok: true, body: { unread: 3 } };
      },
      ...api,
    }),
    ask,
    isChatOpen: () => isChatOpen,
    isInSight: () => isInSight,
    unsent: createUnsent('support', '', kept),
    onWay: createUnsent('support-sent', [], kept),
  });
  return { support, asked };
}

beforeEach(() => {
  vi.useFakeTimers();
  isChatOpen = false;
  isInSight = true;
});
afterEach(() => void vi.useRealTimers());
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

it('asks in one rhythm, however often the window comes and goes, and reads nothing that nobody sees', async () => {
  const { support, asked } = newSupport({});
  support.startSupportPolling();
  support.startSupportPolling();
  for (let time = 0; time < 20; time++) support.cameInSight();
  await later(60_000);
  expect([asked, support.unread()]).toEqual([{ thread: 0, unread: 3 }, 3]);

  isChatOpen = true;
  await support.openSupport();
  await later(8000);
  expect([asked.thread, support.unread()]).toEqual([3, 0]);

  isInSight = false;
  await later(3_600_000);
  expect(asked).toEqual({ thread: 3, unread: 3 });
  isInSight = true;
  support.cameInSight();
  await later();
  expect(asked.thread).toBe(4);
});

it('counts no answers as unread that were read while they were counted', async () => {
  const counting = answeredLater<object>();
  const { support } = newSupport({ supportUnread: counting.method });
  support.startSupportPolling();
  await later();
  isChatOpen = true;
  await support.openSupport();
  counting.answer(0, { ok: true, body: { unread: 2 } });
  await later(8000);
  expect(support.unread()).toBe(0);
});

it('reads four more times after a message, while the chat is in sight', async () => {
  const { support, asked } = newSupport({ supportSend: async () => ({ ok: true, body: {} }) });
  isChatOpen = true;
  support.editDraft(' hello ');
  await support.sendSupport();
  expect([asked.thread, support.draft()]).toEqual([1, '']);
  await later(5000);
  isInSight = false;
  await later(5000);
  expect(asked.thread).toBe(4);
});

it('shows a message from the key press on, once, whichever read has it first', async () => {
  const sending = answeredLater<object>();
  const reading = answeredLater<object>();
  const { support } = newSupport({ supportSend: sending.method, supportThread: reading.method });
  const thread = (...texts: string[]) => ({ ok: true, body: { messages: texts.map((text) => ({ id: text, text })) } });
  isChatOpen = true;
  support.openSupport();
  reading.answer(0, thread('Hi'));
  await later();
  support.editDraft('Hi');
  support.sendSupport();
  const seen = () => [support.messages().length, support.outgoing()];
  expect(seen()).toEqual([1, ['Hi']]);
  // The chat's own rhythm reads it before the service has answered.
  await later(4000);
  reading.answer(1, thread('Hi', 'Hi'));
  await later();
  expect(seen()).toEqual([2, []]);
  sending.answer(0, { ok: true, body: {} });
  await later();
  reading.answer(2, REFUSED);
  await later();
  expect(seen()).toEqual([2, []]);
});

it.each([
  ['has not come', ['Hello'], 'Hello\nAnd more'],
  ['has come', ['Hello', 'Hello'], 'And more'],
])('puts a message that a quit cut off back into the field only when it %s', async (_case, texts, draft) => {
  const storage = new Map<string, string>();
  const kept = {
    email: () => '',
    storage: {
      getItem: (key: string) => storage.get(key) ?? null,
      setItem: (key: string, to: string) => void storage.set(key, to),
    },
  };
  let thread = ['Hello'];
  const api = {
    supportThread: async () => ({ ok: true, body: { messages: thread.map((text) => ({ text })) } }),
    supportSend: () => new Promise(() => {}),
  };
  const before = newSupport(api, kept).support;
  await before.openSupport();
  before.editDraft('Hello');
  before.sendSupport();
  before.editDraft('And more');
  await before.openSupport();
  expect(before.draft()).toBe('And more');

  thread = texts;
  const { support } = newSupport(api, kept);
  await support.openSupport();
  await support.openSupport();
  expect(support.draft()).toBe(draft);
});

it('leaves in the field what could not be sent, and what was typed meanwhile', async () => {
  const sending = answeredLater<object>();
  const uploading = answeredLater<object>();
  const { support } = newSupport({
    supportSend: sending.method,
    supportPick: async () => ({ ok: true }),
    supportUpload: uploading.method,
  });
  support.editDraft('first');
  support.sendSupport();
  support.editDraft('second');
  sending.answer(0, REFUSED);
  await later();
  expect(support.draft()).toBe('first\nsecond');

  support.editDraft('caption');
  const attaching = support.attachSupport(() => {});
  expect(await support.attachSupport(() => {})).toBeNull();
  await later();
  support.editDraft('caption and more');
  uploading.answer(0, { ok: true, body: {} });
  expect(await attaching).toEqual({ ok: true });
  expect(support.draft()).toBe('and more');
});
