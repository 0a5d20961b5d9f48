import { readlinkSync } from 'node:fs';

/**
 * As "Europe/Berlin". Node.js tells it too, but reads the names of all days and months for it: 8 MB, and 14 ms in which
 * nothing else happens.
 */
export function timeZone(link = '/etc/localtime'): string {
  try {
    const name = process.env.TZ
      ? undefined
      : /zoneinfo\/(?:posix\/|right\/|Etc\/(?=UTC$))?(.+)$/.exec(readlinkSync(link))?.[1];
    if (name) return name;
  } catch {
    // Not every system has the link.
  }
  return Intl.DateTimeFormat().resolvedOptions().timeZone || '';
}
