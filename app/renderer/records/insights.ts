import type { MurvoBridge } from '../../shared/channels';
import type { Activity } from '../../shared/journal';
import { createAnnouncer } from '../kit/announcer';
import { dayBeside } from '../kit/day';
import { type Ask, NO_ANSWER } from './asking';
import { type Answer, createWhole } from './whole';

export interface InsightsPorts {
  api: Pick<MurvoBridge, 'getInsights' | 'getPortrait' | 'getStyleProfile' | 'frequentWords' | 'insightsActivity'>;
  ask: Ask;
}

const MONDAY = 1;
/** Figures that go and come back at once only flicker. */
const STAYS_MS = 400;

/**
 * What the service has counted of the person's dictations; nothing here is ever changed.
 *
 * Each figure has its own read, and keeps what it had when that fails: `hasFailed` tells. The period is the calendar's: `setUnit`
 * and `stepPeriod` choose one, and `activity()` is null until the figures of just that period are there; `shownActivity()` has
 * the former ones for a moment longer. `hasPeriodFailed()` tells that they could not be read.
 */
export function createInsights({ api, ask }: InsightsPorts) {
  function figure<Value>(name: string, read: () => Promise<Answer<Value> | null>) {
    const { value, load, hasFailed, isKnown, onChange } = createWhole<Value | null>(
      name,
      null,
      async () => (await read()) ?? NO_ANSWER,
    );
    return { value, load, hasFailed, isKnown, onChange };
  }

  const periodChanged = createAnnouncer('period');
  let unit: Activity['unit'] = 'week';
  /** A day in the period; empty for the one that holds today. */
  let anchor = '';
  let told: { key: string; activity: Activity } | null = null;
  let isLost = false;
  let staying: ReturnType<typeof setTimeout> | undefined;
  const key = () => `${unit} ${anchor}`;
  const activity = () => (told?.key === key() ? told.activity : null);
  const shownActivity = () => activity() ?? (staying && !isLost && told ? told.activity : null);

  async function loadActivity(): Promise<void> {
    const asked = key();
    const answer = await ask(() => api.insightsActivity(unit, anchor, MONDAY));
    if (asked !== key()) return;
    const found = answer?.ok ? answer.activity : null;
    isLost = !found;
    if (found) told = { key: asked, activity: found };
    periodChanged.tell();
  }
  function goTo(day: string) {
    anchor = day;
    isLost = false;
    clearTimeout(staying);
    staying = setTimeout(() => {
      staying = undefined;
      periodChanged.tell();
    }, STAYS_MS);
    periodChanged.tell();
    return loadActivity();
  }

  const canStep = (step: -1 | 1) => {
    const { start = '', end = '', first_date: first, today } = shownActivity() ?? {};
    return step < 0 ? Boolean(first && start > first) : Boolean(today && end < today);
  };

  return {
    insights: figure('insights', async () => {
      const told = await ask(() => api.getInsights());
      return told?.ok ? { ok: true, value: told.insights } : told;
    }),
    portrait: figure('portrait', async () => {
      const told = await ask(() => api.getPortrait());
      return told?.ok ? { ok: true, value: told.portrait } : told;
    }),
    style: figure('style profile', async () => {
      const told = await ask(() => api.getStyleProfile());
      return told?.ok ? { ok: true, value: told.profile } : told;
    }),
    frequentWords: figure('frequent words', async () => {
      const words = await ask(() => api.frequentWords(), null);
      // What could not be read comes as an empty list too.
      return words?.length ? { ok: true, value: words } : null;
    }),

    unit: () => unit,
    activity,
    shownActivity,
    hasPeriodFailed: () => isLost && !activity(),
    onPeriod: periodChanged.hear,
    loadActivity,
    setUnit(next: Activity['unit']) {
      if (next === unit) return;
      unit = next;
      goTo('');
    },
    canStep,
    stepPeriod(step: -1 | 1) {
      const now = activity();
      if (!now || !canStep(step)) return;
      const day = dayBeside(step < 0 ? now.start : now.end, step);
      goTo(day >= now.today ? '' : day);
    },
  };
}
