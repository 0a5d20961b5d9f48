/**
 * Turns moments into a person's local days and does arithmetic on days written as text. `calendar`
 * needs the time zone; from there on the functions count in UTC, where a day has 24 hours and no
 * clock change can shift a result.
 */
const DAY_MS = 86_400_000;

/** A person's own calendar: days as "YYYY-MM-DD" in their time zone. */
export function calendar(timeZone: string) {
  let format: Intl.DateTimeFormat;
  const parts = { year: 'numeric', month: '2-digit', day: '2-digit', hour: '2-digit', hourCycle: 'h23' } as const;
  try {
    // An unknown zone makes the constructor throw, and an empty one is taken as UTC.
    format = new Intl.DateTimeFormat('en-GB', { ...parts, timeZone: timeZone || 'UTC' });
  } catch {
    format = new Intl.DateTimeFormat('en-GB', { ...parts, timeZone: 'UTC' });
  }
  return (time: string | number) => {
    const found = Object.fromEntries(format.formatToParts(new Date(time)).map(({ type, value }) => [type, value]));
    return { day: `${found.year}-${found.month}-${found.day}`, hour: Number(found.hour) };
  };
}

export const isDay = (text: string | undefined): text is string =>
  /^\d{4}-\d\d-\d\d$/.test(text ?? '') && !Number.isNaN(Date.parse(`${text}T00:00:00Z`));

const utc = (day: string) => Date.parse(`${day}T00:00:00Z`);

export const addDays = (day: string, count: number) => new Date(utc(day) + count * DAY_MS).toISOString().slice(0, 10);

/** The first and last day of the period that holds this day; weeks begin on `weekStart`, 1 for Monday to 7. */
export function periodOf(unit: string, day: string, weekStart: number): { start: string; end: string } {
  if (unit === 'day') return { start: day, end: day };
  if (unit === 'month') {
    const start = `${day.slice(0, 7)}-01`;
    // Adding 31 days to a first always lands in the next month: 2025-02-01 gives 2025-03-04, cut
    // to 2025-03-01, and one day back is 2025-02-28.
    return { start, end: addDays(`${addDays(start, 31).slice(0, 7)}-01`, -1) };
  }
  // Saturday 2025-03-01 has weekday 6; with a Monday start it goes back (6 - 1 + 7) % 7 = 5 days,
  // to 2025-02-24. A start of 7 acts as Sunday.
  const start = addDays(day, -((new Date(utc(day)).getUTCDay() - weekStart + 7) % 7));
  return { start, end: addDays(start, 6) };
}

export function daysFrom(start: string, end: string): string[] {
  const days: string[] = [];
  // Text order equals date order in this format. Both ends are included, and a start after the end
  // gives an empty list.
  for (let day = start; day <= end; day = addDays(day, 1)) days.push(day);
  return days;
}
