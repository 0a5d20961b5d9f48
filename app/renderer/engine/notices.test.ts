import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createNotices } from './notices';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('never lets the yes to one question answer another', async () => {
  const notices = createNotices();
  const deleteAll = notices.murvoConfirm({ title: 'Delete everything?', body: '', confirm: 'Delete' });
  const update = notices.murvoConfirm({ title: 'Update now?', body: '', confirm: 'Update' });
  notices.answer(true);
  expect([await deleteAll, await update]).toEqual([false, true]);
  expect(notices.question()).toBeNull();
});

it('shows each notice for its full time', () => {
  const notices = createNotices();
  notices.showNotice('one');
  vi.advanceTimersByTime(4000);
  notices.showNotice('two', true);
  vi.advanceTimersByTime(5999);
  expect(notices.notice()).toEqual({ text: 'two', isError: true });
  vi.advanceTimersByTime(1);
  expect(notices.notice()).toBeNull();
});
