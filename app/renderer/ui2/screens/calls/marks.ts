import { html, nothing } from 'lit-html';
import type { CallMark } from '../../../../shared/calls';
import { secondsLabel } from '../../../kit/day';
import type { U2 } from '../../u2';

const WHY: Partial<Record<CallMark, string>> = {
  money: 'сумма',
  time: 'время',
  date: 'дата',
  deadline: 'срок',
  request: 'просьба',
  contact: 'контакт',
  number: 'число',
};

/** When in the call: "00:07", "125:03". */
export const positionLabel = (seconds: number) => secondsLabel(seconds).padStart(5, '0');

/** Why a line matters, in words. The assistant's own words say more. */
export const reasonsOf = ({ tr }: U2, { mark = [], ai }: { mark?: readonly CallMark[]; ai?: string | undefined }) =>
  ai ? '' : mark.flatMap((kind) => (kind === 'ai' ? [] : [tr(WHY[kind] ?? kind)])).join(' · ');

export const assistantWords = ({ ic }: U2, ai: string | undefined) =>
  ai ? html`<p class="why">${ic('sparkle', 'sm')}<span dir="auto">${ai}</span></p>` : nothing;
