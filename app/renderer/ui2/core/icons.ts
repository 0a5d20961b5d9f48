import type { TemplateResult } from 'lit-html';
import { type IconName, icon } from '../../kit/icon';
import type { Join } from '../u2';

export type { IconName };

declare module '../u2' {
  interface U2 {
    /** An icon of the window's set; "sm" and "lg" are its other sizes. */
    ic(name: IconName, classes?: string): TemplateResult;
  }
}

export const joinIcons: Join<'ic'> = () => ({ ic: icon });
