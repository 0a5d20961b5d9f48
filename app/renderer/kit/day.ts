/** The calendar day where the person is: "2025-01-07". */
export function localDate(time = new Date()): string {
  const two = (part: number) => String(part).padStart(2, '0');
  return [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-');
}

/** Minutes and seconds: "1:05". */
export function secondsLabel(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/** "7 January" in the given language; empty for what is no date. */
export function dayAndMonth(date: string | undefined, language: string): string {
  const time = new Date(date ?? '');
  if (!date || Number.isNaN(time.getTime())) return '';
  return new Intl.DateTimeFormat(language, { day: 'numeric', month: 'long' }).format(time);
}
