import { html, nothing } from 'lit-html';

const [LEAST, MOST] = [1, 5];
const percent = (value: number) => ((Math.min(MOST, Math.max(LEAST, value)) - LEAST) / (MOST - LEAST)) * 100;

/** How sure the service is of a trait, and where it sees the person. However narrow, the first stays visible and inside. */
export function traitBar(score: number | null | undefined, ci?: readonly [low: number, high: number] | null) {
  if (score === null || score === undefined) return html`<div class="trait-bar"></div>`;
  const [low, high] = (ci ?? []).map(percent);
  const width = `max(10px, ${(high ?? 0) - (low ?? 0)}%)`;
  return html`
    <div class="trait-bar">
      ${low === undefined ? nothing : html`<i .style=${`left: min(${low}%, 100% - ${width}); width: ${width}`}></i>`}
      <b .style=${`left: clamp(0px, ${percent(score)}% - 1.5px, 100% - 3px)`}></b>
    </div>`;
}
