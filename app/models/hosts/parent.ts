import { bindFunctions } from '../../platform/native';

const PR_SET_PDEATHSIG = 1;
const SIGKILL = 9;

/** This process goes with the one that started it, even while a library blocks it, which can take minutes or for ever. */
export function endWithParent(): void {
  if (process.platform !== 'linux') return;
  const { prctl } = bindFunctions<{ prctl(option: number, signal: number): number }>(
    { prctl: 'int prctl(int, ulong)' },
    () => 'libc.so.6',
  );
  prctl(PR_SET_PDEATHSIG, SIGKILL);
}
