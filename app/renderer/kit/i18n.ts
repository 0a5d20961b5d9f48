import { findText, type PlatformSuffix, platformSuffix, pluralText } from '../../shared/texts';
import { isUiLanguage, MURVO_I18N } from './tables';

let suffix: PlatformSuffix = '';

/** Some texts name keys and settings of one operating system: "fn" on a Mac, "Ctrl Ctrl" elsewhere. */
export function murvoSetPlatform(platform: string): void {
  suffix = platformSuffix(platform);
}

export function murvoT(language: string, key: string): string {
  return findText(MURVO_I18N, language, key, suffix);
}

export function murvoPlural(language: string, key: string, count: number): string {
  return pluralText(MURVO_I18N, language, key, count);
}

/** The first of the person's preferred languages that the window speaks. */
export function murvoGuessUiLanguage(): string {
  const codes = [...navigator.languages, navigator.language].map((tag) => tag.toLowerCase().split('-')[0] ?? '');
  return codes.find(isUiLanguage) ?? 'en';
}

/** Puts values into their places: "%1$s" or "%d", "%2$d" …, each as it stands. */
export const fillText = (text: string, ...values: readonly (string | number)[]) =>
  text.replace(/%(?:(\d)\$)?[sd]/g, (place, at = '1') => String(values[Number(at) - 1] ?? place));
