const two = (part: number) => String(part).padStart(2, '0');

/** The calendar day where the person is: "2025-01-07". */
export function localDate(time = new Date()): string {
  return [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-');
}

/** The day before or after one, counted at noon: no change of the clocks moves it. */
export function dayBeside(day: string, step: -1 | 1): string {
  const noon = noonOf(day);
  noon.setDate(noon.getDate() + step);
  return localDate(noon);
}
export const noonOf = (day: string) => new Date(`${day}T12:00`);

/** The calendar day of a moment, never later than today; empty for what is no time. */
export function dayOfTime(when: string | undefined, today = localDate()): string {
  const time = new Date(when ?? '');
  if (Number.isNaN(time.getTime())) return '';
  const day = localDate(time);
  if (day > today) return today;
  return day;
}

/** The time of day: "07:05"; empty for what is no time. */
export function clockTime(time: Date): string {
  return Number.isNaN(time.getTime()) ? '' : `${two(time.getHours())}:${two(time.getMinutes())}`;
}

/** Minutes and seconds: "1:05". */
export function secondsLabel(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 60)}:${two(whole % 60)}`;
}

/** "7 January" in the given language; empty for what is no date. */
export function dayAndMonth(date: string | undefined, language: string): string {
  const time = new Date(date ?? '');
  if (!date || Number.isNaN(time.getTime())) return '';
  return new Intl.DateTimeFormat(language, { day: 'numeric', month: 'long' }).format(time);
}
