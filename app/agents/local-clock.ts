import { timeZone } from '../core/time-zone';

const two = (value: number) => String(value).padStart(2, '0');

/** The person's own time, which an agent needs for "tomorrow at nine". */
export function localClock(now = new Date()): { tz: string; localTime: string } {
  const ahead = -now.getTimezoneOffset();
  const time = new Date(now.getTime() + ahead * 60_000).toISOString().slice(0, 19);
  const offset = [Math.floor(Math.abs(ahead) / 60), Math.abs(ahead) % 60].map(two).join(':');
  return {
    tz: timeZone(),
    localTime: `${time}${ahead < 0 ? '-' : '+'}${offset}`,
  };
}
