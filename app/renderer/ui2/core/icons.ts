import { html, type TemplateResult } from 'lit-html';
import { ICONS } from '../../kit/icon-set';
import type { Join } from '../u2';

export type IconName = keyof typeof ICONS;

declare module '../u2' {
  interface U2 {
    /** An icon of the window's set; "sm" and "lg" are its other sizes. */
    ic(name: IconName, classes?: string): TemplateResult;
  }
}

export const joinIcons: Join<'ic'> = () => ({
  ic: (name, classes = '') =>
    html`<svg class="ic ${classes}" viewBox="0 0 24 24" aria-hidden="true"><path d=${ICONS[name]} /></svg>`,
});
