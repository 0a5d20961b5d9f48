import { ask } from '../../kit/ask';
import { localDate } from '../../kit/day';
import { latest } from '../../kit/latest';
import type { Join } from '../u2';

export interface Daily {
  goal: number;
  /** Answered today, and never more than the goal. */
  today: number;
}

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

export const joinDaily: Join<'daily' | 'refreshDaily'> = ({ api, engine, emit, on }) => {
  const turn = latest();
  let daily: Daily | null = null;
  let askedOn = '';

  async function refreshDaily() {
    const isNewest = turn();
    askedOn = localDate();
    const { goal, today } = (await ask(() => api.traitsDaily())) ?? {};
    if (!isNewest()) return;
    const isTold = Number.isFinite(goal) && Number.isFinite(today);
    daily = isTold ? { goal: Number(goal), today: Math.min(Number(today), Number(goal)) } : null;
    emit('daily');
  }

  on('active', refreshDaily);
  on('offline', (yes) => void (yes || refreshDaily()));
  // The window may stay open for weeks.
  engine.activity.onChange((isLookedAt) => {
    if (isLookedAt && askedOn && askedOn !== localDate()) refreshDaily();
  });
  return { daily: () => daily, refreshDaily };
};
