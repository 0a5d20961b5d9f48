/*
 * Computes statistics from an account's journal at the moment they are asked for; nothing is
 * stored or cached. Each figure starts from the journal entries, which are split into words, dated
 * in a time zone where days matter, and then counted with tally or summed. Days are text in
 * year-month-day order, so comparing and sorting them as strings also orders them in time. The
 * reset route is the one place here that changes the account.
 */
import { addDays, calendar, daysFrom, isDay, periodOf } from '../calendar';
import type { Service } from '../context';
import { queryNumber } from '../input';
import { wordsOf } from '../journal';
import type { Account, JournalEntry } from '../state';

const TYPING_WORDS_PER_MINUTE = 40;
const PORTRAIT_FROM_WORDS = 100;

/**
 * Keeps everyday words out of the top words; the phrases are counted with them.
 */
const COMMON = new Set(
  'a an and are as at be but by do for from he her his i if in is it me my no not of on or our she so that the their them they this to up was we were what will with you your'.split(
    ' ',
  ),
);

const wordCount = (entries: JournalEntry[]) =>
  entries.reduce((sum, { final_text }) => sum + wordsOf(final_text).length, 0);
/**
 * An empty whole gives 0 rather than a division by zero; 1 of 3 gives 33.
 */
const percent = (part: number, whole: number) => (whole === 0 ? 0 : Math.round((100 * part) / whole));
/**
 * Keeps one decimal: 12.34 becomes 12.3.
 */
const round = (value: number) => Math.round(value * 10) / 10;

/**
 * Highest count first. The sort is stable and a Map keeps insertion order, so items with equal
 * counts stay in the order they were first met: b, a, a, c gives a 2, b 1, c 1.
 */
export function tally(items: string[]): [string, number][] {
  const counts = new Map<string, number>();
  for (const item of items) counts.set(item, (counts.get(item) ?? 0) + 1);
  return [...counts].sort((one, other) => other[1] - one[1]);
}

/**
 * Each share is rounded by itself, so three equal ones are 33 each and do not add up to 100.
 */
const shares = (items: string[]) =>
  Object.fromEntries(tally(items).map(([item, count]) => [item, percent(count, items.length)]));

/** Days in a row up to today; a day that has only begun does not break them. */
export function streak(days: Set<string>, today: string): number {
  // With entries on Monday and Tuesday and none yet on Wednesday, counting starts at Tuesday and
  // gives 2. If Tuesday were empty too, the loop would not run and the streak would be 0.
  let day = days.has(today) ? today : addDays(today, -1);
  let count = 0;
  for (; days.has(day); day = addDays(day, -1)) count += 1;
  return count;
}

function insights({ history, corrections }: Account) {
  // Days are cut in the time zone of the machine that runs the service, unlike the activity
  // figures, which use the zone the client names.
  const at = calendar(Intl.DateTimeFormat().resolvedOptions().timeZone);
  const today = at(Date.now()).day;
  const words = new Map<string, number>();
  for (const entry of history) {
    const { day } = at(entry.created_at);
    words.set(day, (words.get(day) ?? 0) + wordCount([entry]));
  }
  // The first seven characters of a day are its year and month, so this sums the current calendar
  // month, not the last thirty days.
  const month = [...words].reduce((sum, [day, count]) => sum + (day.slice(0, 7) === today.slice(0, 7) ? count : 0), 0);
  // An entry counts as translated unless its target is its own source language or "hy".
  const translated = history.filter(({ source_lang, target_lang }) => !['hy', source_lang].includes(target_lang));
  return {
    words_this_month: month,
    lang_mix: shares(history.map(({ source_lang }) => source_lang)),
    streak_days: streak(new Set(words.keys()), today),
    time_saved_minutes: round(month / TYPING_WORDS_PER_MINUTE),
    daily: daysFrom(addDays(today, -13), today).map((date) => ({ date, words: words.get(date) ?? 0 })),
    dictations_total: history.length,
    avg_words: history.length === 0 ? 0 : round(wordCount(history) / history.length),
    best_day_words: Math.max(0, ...words.values()),
    translated_percent: percent(translated.length, history.length),
    edits_count: corrections.length,
  };
}

interface Asked {
  unit: string;
  zone: string;
  weekStart: number;
  anchor: string | undefined;
}

/**
 * Dates each entry once and then counts it into the asked period, its buckets and the period
 * before. Both ends of a period belong to it. An anchor that is no valid day falls back to today.
 */
function activity({ history }: Account, { unit, zone, weekStart, anchor }: Asked) {
  const at = calendar(zone);
  const today = at(Date.now()).day;
  const dated = history.map((entry) => ({ entry, ...at(entry.created_at) }));
  const totals = (start: string, end: string) => {
    const inside = dated.filter(({ day }) => day >= start && day <= end);
    return { dictations: inside.length, words: wordCount(inside.map(({ entry }) => entry)) };
  };
  const { start, end } = periodOf(unit, isDay(anchor) ? anchor : today, weekStart);
  // The day before the start lies in the previous period, whatever its length, so months of
  // different lengths need no special case.
  const before = periodOf(unit, addDays(start, -1), weekStart);
  // Filled from the first day of the period, and used only when the unit is a day and that day is
  // the whole period.
  const hours = Array.from({ length: 24 }, (_, hour) => {
    const inside = dated.filter((item) => item.day === start && item.hour === hour);
    return { key: String(hour), dictations: inside.length, words: wordCount(inside.map(({ entry }) => entry)) };
  });
  return {
    unit,
    start,
    end,
    today,
    first_date: dated.map(({ day }) => day).sort()[0] ?? null,
    buckets: unit === 'day' ? hours : daysFrom(start, end).map((key) => ({ key, ...totals(key, key) })),
    ...totals(start, end),
    previous: { ...before, ...totals(before.start, before.end) },
  };
}

function portrait({ history }: Account) {
  const texts = history.map(({ final_text }) => final_text);
  const words = texts.flatMap(wordsOf);
  // Text without a closing mark still counts as a sentence. Pieces without a letter are dropped,
  // so "3.5 km" counts once: "3." goes and "5 km" stays.
  const sentences = texts.flatMap((text) => text.match(/[^.!?]+[.!?]*/g) ?? []).filter((text) => /\p{L}/u.test(text));
  const questions = sentences.filter((text) => text.trim().endsWith('?'));
  const emoji = texts.flatMap((text) => text.match(/\p{Extended_Pictographic}/gu) ?? []);
  const phrases = texts.flatMap((text) => {
    const own = wordsOf(text);
    // Each run of three words within one text: five words give three phrases, and fewer than three
    // give none. Phrases do not reach across dictations.
    return own.slice(2).map((_, at) => own.slice(at, at + 3).join(' '));
  });
  const average = sentences.length === 0 ? 0 : round(words.length / sentences.length);
  return {
    ready: words.length >= PORTRAIT_FROM_WORDS,
    words_total: words.length,
    avg_sentence_words: average,
    question_share: percent(questions.length, sentences.length),
    emoji_per_100_words: words.length === 0 ? 0 : round((100 * emoji.length) / words.length),
    tone_mix: shares(history.map(({ tone }) => tone)),
    top_words: tally(words.filter((word) => !COMMON.has(word)))
      .slice(0, 12)
      .map(([word, count]) => ({ word, count })),
    top_phrases: tally(phrases)
      .filter(([, count]) => count > 1)
      .slice(0, 5)
      .map(([phrase, count]) => ({ phrase, count })),
    top_emoji: tally(emoji)
      .slice(0, 8)
      .map(([sign]) => sign),
    notes: words.length === 0 ? [] : [`Your sentences have ${average} words on average.`],
  };
}

export function figuresRoutes({ app, changed }: Service) {
  app.get('/v1/insights', (c) => c.json(insights(c.get('account'))));

  app.get('/v1/insights/activity', (c) => {
    const unit = c.req.query('unit') ?? '';
    return c.json(
      activity(c.get('account'), {
        unit: ['day', 'week', 'month'].includes(unit) ? unit : 'week',
        zone: c.req.query('tz') ?? '',
        weekStart: queryNumber(c.req.query('week_start'), 1, 1, 7),
        anchor: c.req.query('anchor'),
      }),
    );
  });

  app.get('/v1/communication-portrait', (c) => c.json(portrait(c.get('account'))));

  app.get('/v1/style-profile', (c) => {
    const account = c.get('account');
    const { edits_count, avg_words } = insights(account);
    const summary = `You dictate ${avg_words} words at a time on average and have corrected ${edits_count} texts.`;
    return c.json({
      summary: account.history.length === 0 ? 'Nothing dictated yet.' : summary,
      facts: { edits_count, avg_words, dictionary_terms: account.dictionary.length },
    });
  });

  app.post('/v1/style-profile/reset', (c) => {
    const account = c.get('account');
    // The journal stays, so the average length survives a reset while the number of corrections
    // returns to 0.
    account.corrections = [];
    account.card = null;
    changed();
    return c.json({ ok: true });
  });
}
