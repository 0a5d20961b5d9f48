import { html, nothing } from 'lit-html';
import { type ModelStatus, NOT_PUBLISHED } from '../../../shared/models';
import type { U2 } from '../u2';
import { downloadLine, inNumbers } from './ear-texts';

export type ModelFacts = Pick<ModelStatus, 'bytes' | 'installed' | 'downloading' | 'error' | 'last'>;

export const gigabytesOf = (bytes: number | undefined, language: string) =>
  bytes ? inNumbers(language, Math.max(0.1, bytes / 1e9), 1) : '';

/** What stands at the end of a model's row: what a press on it does, or what it has done. */
export function modelState({ fmtS, ic, lang, tr }: U2, model: ModelFacts | null) {
  const size = gigabytesOf(model?.bytes, lang());
  if (model?.installed) {
    const heard = model.last?.ms;
    return html`<span class="ok">${ic('check', 'sm')}</span>${
      heard ? tr('Скачана · %1 ГБ · %2', size, fmtS(heard)) : tr('Скачана · %1 ГБ', size)
    }`;
  }
  if (model?.downloading) {
    const { percent, pace } = downloadLine(model.downloading, lang(), tr);
    return html`<span class="num">${percent} % · ${pace}</span><span class="link">${tr('отменить')}</span>`;
  }
  // Trying again would not help.
  if (model?.error === NOT_PUBLISHED) return nothing;
  if (model?.error) return html`<span class="link">${tr('Не скачалась — ещё раз')}</span>`;
  return html`${ic('download', 'sm')}${size && tr('%1 ГБ', size)}`;
}
