import { MURVO_RTL } from '../../shared/languages';
import type { TextKey } from '../../texts';
import { createAnnouncer } from '../kit/announcer';
import { murvoSetPlatform, murvoT } from '../kit/i18n';
import { latest } from '../kit/latest';
import { isUiLanguage, withTexts } from '../kit/tables';

/** The language the window speaks. */
export function createLanguage(root: HTMLElement) {
  let uiLang = 'en';
  const changed = createAnnouncer<[language: string]>('interface language');
  const turn = latest();
  const text = (key: TextKey) => murvoT(uiLang, key);
  return {
    uiLang: () => uiLang,
    text,
    /** A side button of the mouse is stored like a key. */
    hotkeyLabel: (accel: string | null | undefined) =>
      accel === 'Mouse4' || accel === 'Mouse5' ? text('setHotkeyMouseSide') : (accel ?? ''),
    /** After a change of the language, or of the platform that some texts name keys of. */
    onChange: changed.hear,

    applyI18n(wanted: string) {
      const current = turn();
      const next = isUiLanguage(wanted) ? wanted : 'en';
      withTexts(next, () => {
        if (!current()) return;
        root.lang = next;
        root.dir = MURVO_RTL.has(next) ? 'rtl' : 'ltr';
        if (next === uiLang) return;
        uiLang = next;
        changed.tell(next);
      });
    },

    setPlatform(platform: string) {
      murvoSetPlatform(platform);
      changed.tell(uiLang);
    },
  };
}
