import { html, type TemplateResult } from 'lit-html';
import { ICONS } from './icon-set';

export type IconName = keyof typeof ICONS;

/** "sm" and "lg" are its other sizes. */
export const icon = (name: IconName, classes = ''): TemplateResult =>
  html`<svg class="ic ${classes}" viewBox="0 0 24 24" aria-hidden="true"><path d=${ICONS[name]} /></svg>`;
