import { pause } from '../core/pause';
import type { PillChoice } from '../shared/pill';
import type { Settings } from '../shared/settings';
import type { TextKey } from '../texts';
import type { TrayIcon } from '../window/tray';
import type { LastDictationKeeper } from './last-dictation';
import type { PillLists } from './lists';

/** The menu opens without the last text rather than late. */
const RECALL_PATIENCE_MS = 700;

export interface HubMenuPorts {
  t(key: TextKey): string;
  settings(): Settings;
  lists: PillLists;
  last: LastDictationKeeper;
  tray: Pick<TrayIcon, 'lists' | 'refreshListsIfDue'>;
}

/** Gives what the pill's own menu shows when it opens: the last text, and how the next one will be written. */
export function createHubMenu({ t, settings, lists, last, tray }: HubMenuPorts) {
  async function choice(kind: 'tone' | 'audience', chosen: string, none: TextKey): Promise<PillChoice> {
    const id = chosen || 'none';
    const found = (await lists.hudList(kind)).find((item) => item.id === id);
    return { id, label: found?.label || t(none) };
  }

  /** Its name comes with the lists of the tray. */
  function role(chosen: string): PillChoice {
    if (!chosen) return { id: 'none', label: t('role_none') };
    return { id: chosen, label: tray.lists().roles.find(({ id }) => id === chosen)?.label ?? '…' };
  }

  return async () => {
    tray.refreshListsIfDue();
    await Promise.race([last.recall(), pause(RECALL_PATIENCE_MS)]);
    const { defaultOutputLanguage, defaultTone, defaultAudience, defaultRole } = settings();
    return {
      last: last.current().text,
      lang: { id: defaultOutputLanguage || 'same', label: lists.hubLangLabel(defaultOutputLanguage) },
      tone: await choice('tone', defaultTone, 'tone_none'),
      audience: await choice('audience', defaultAudience, 'aud_none'),
      role: role(defaultRole),
    };
  };
}
