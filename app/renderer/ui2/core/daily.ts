import { localDate } from '../../kit/day';
import type { Daily } from '../../records/traits';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** The day's questions about the person's style; null while nobody has told of them. */
    daily(): Daily | null;
    /** Asks again how many were answered; `daily` is told then. */
    refreshDaily(): Promise<void>;
  }
}
declare module '../events' {
  interface Events {
    daily: [];
  }
}

export const joinDaily: Join<'daily' | 'refreshDaily'> = ({ engine, emit, on }) => {
  const { traits } = engine.records;
  let askedOn = '';

  function refreshDaily() {
    askedOn = localDate();
    return traits.refreshDaily();
  }

  traits.onDaily(() => emit('daily'));
  on('active', refreshDaily);
  on('offline', (yes) => void (yes || refreshDaily()));
  // The window may stay open for weeks.
  engine.activity.onChange((isLookedAt) => {
    if (isLookedAt && askedOn && askedOn !== localDate()) refreshDaily();
  });
  return { daily: traits.daily, refreshDaily };
};
