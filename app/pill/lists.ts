import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { AUDIENCES, WRITTEN_TONES } from '../shared/choices';
import { MURVO_WRITE, writtenCode } from '../shared/languages';
import type { PillListItem } from '../shared/pill';
import type { Settings } from '../shared/settings';
import type { TextKey } from '../texts';
import { choicesIn, type ListReply } from '../window/tray';

/** The written languages that the pill's menu knows. */
const LANGUAGES: ReadonlySet<string> = new Set([
  ...['en', 'ru', 'hye', 'es', 'de', 'fr', 'it', 'pt', 'tr', 'ar'],
  ...['zh', 'ja', 'ko', 'hi', 'uk', 'pl', 'nl', 'fa', 'gu', 'id'],
]);
/** Behind the person's favourites. */
const USUAL = ['en', 'ru', 'es', 'de', 'fr', 'zh', 'tr', 'ar'];
const AS_SPOKEN = 'same';

/** The full lists are in the main window. */
const MOST_CHOICES = 12;
const MOST_CLIPS = 6;
const CLIP_LABEL_LENGTH = 28;

export interface PillListPorts {
  logger: Pick<Logger, 'warn'>;
  t(key: TextKey): string;
  settings(): Pick<Settings, 'favoriteLanguages'>;
  getRoles(): Promise<ListReply>;
  getModels(): Promise<ListReply>;
  /** Newest first, those of the person's other devices included. */
  recentClips(): Promise<readonly { text: string }[]>;
}

export type PillLists = ReturnType<typeof createPillLists>;

/** The choices of the pill's own menu. */
export function createPillLists(ports: PillListPorts) {
  const { t } = ports;

  /** Each language under its own name, whatever the interface speaks. "hy" is the service's word for "as spoken". */
  function hubLangLabel(language: string): string {
    const code = language.toLowerCase();
    if (!code || code === AS_SPOKEN || code === 'hy') return `🌐 ${t('hubAsSpoken')}`;
    const row = LANGUAGES.has(code) ? MURVO_WRITE.find(([known]) => known === code) : undefined;
    return row ? `${row[3]} ${row[2]}` : code.toUpperCase();
  }

  function languages(): PillListItem[] {
    const favourites = ports.settings().favoriteLanguages.map((code) => writtenCode(code.toLowerCase()));
    const known = [...favourites, ...USUAL].filter((code) => LANGUAGES.has(code));
    return [...new Set([AS_SPOKEN, ...known])].slice(0, MOST_CHOICES).map((id) => ({ id, label: hubLangLabel(id) }));
  }

  function answered(reply: ListReply): ListReply {
    if (!reply.ok) throw new Error(reply.message || `HTTP ${reply.status}`);
    return reply;
  }

  const lists: Record<string, () => PillListItem[] | Promise<PillListItem[]>> = {
    lang: languages,
    tone: () => WRITTEN_TONES.map((id) => ({ id, label: t(`tone_${id}`) })),
    audience: () => AUDIENCES.map((id) => ({ id, label: t(`aud_${id}`) })),
    async role() {
      const roles = choicesIn(answered(await ports.getRoles()), 'roles');
      // "No role" alone would be no choice; the page then says where roles are made.
      return roles.length > 0 ? [{ id: 'none', label: t('role_none') }, ...roles.slice(0, MOST_CHOICES)] : [];
    },
    model: async () => choicesIn(answered(await ports.getModels()), 'families', ['title', 'name']),
    async clip() {
      const clips = await ports.recentClips();
      return clips.slice(0, MOST_CLIPS).map(({ text }, place) => ({
        id: String(place),
        label: Array.from(text).slice(0, CLIP_LABEL_LENGTH).join(''),
        text,
      }));
    },
  };

  return {
    hubLangLabel,
    /** Never fails: what can't be had is empty. */
    async hudList(kind: string): Promise<PillListItem[]> {
      try {
        return Object.hasOwn(lists, kind) ? ((await lists[kind]?.()) ?? []) : [];
      } catch (failure) {
        ports.logger.warn(`hud list failed (${kind}): ${reasonOf(failure)}`);
        return [];
      }
    },
  };
}
