import { beforeEach, expect, it, vi } from 'vitest';
import { createOwnerWatch } from './owner-watch';

let isRecording: boolean;
const reload = vi.fn();
let watch: ReturnType<typeof createOwnerWatch>;

beforeEach(() => {
  isRecording = false;
  reload.mockClear();
  watch = createOwnerWatch({ isRecording: () => isRecording, reload });
  watch.signedIn('ada@example.org');
});

it.each([
  ['the same person again', 'Ada@example.org ', 0],
  ['an account whose address is not known yet', '', 0],
  ['somebody else', 'bob@example.org', 1],
])('starts the page anew for another account only: %s', (_, email, times) => {
  watch.signedIn(email);
  expect(reload).toHaveBeenCalledTimes(times);
});

it('waits for the end of a recording', () => {
  isRecording = true;
  watch.signedIn('bob@example.org');
  expect(reload).not.toHaveBeenCalled();
  isRecording = false;
  watch.reloadIfStale();
  expect(reload).toHaveBeenCalledOnce();
});

it('lets whoever signs somebody in finish first', async () => {
  let answer = () => {};
  const signIn = watch.during(
    new Promise<void>((resolve) => {
      answer = resolve;
    }),
  );
  watch.signedIn('bob@example.org');
  answer();
  await signIn;
  // What follows the answer in the same breath still belongs to the sign-in.
  expect(reload).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});
