import type { TemplateResult } from 'lit-html';
import { type Blank, blankView } from '../../kit/blank';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** What stands where a screen has nothing to show. */
    blank(blank: Blank): TemplateResult;
  }
}

export const joinBlank: Join<'blank'> = ({ engine }) => ({
  blank: (blank) => blankView(blank, engine.language.text('genericRetry')),
});
