/*
 * Defines the contract that the window's views are built on, and the small controls they share.
 * The controls keep no state: each takes the current value and reports a new one through its
 * callback, so the caller has to store it and have the window drawn again.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import type { MurvoBridge } from '../../shared/channels';
import type { TextKey } from '../../texts';
import type { Engine } from '../engine/engine';
import { icon as anyIcon, type IconName } from '../kit/icon';

/**
 * `nothing` makes lit-html leave the place empty.
 */
export type View = TemplateResult | typeof nothing;

/** What the parts of the older window share. */
export interface Sheet {
  readonly engine: Engine;
  readonly api: MurvoBridge;
  text(key: TextKey): string;
  /** A number with its word: "1 word", "2 words". */
  plural(key: 'ntWordsP' | 'ntCharsP', count: number): string;
  /** Draws the window again, once for all that changes in one go. */
  redraw(): void;
  /** Runs when the next drawing stands. */
  afterDrawing(run: () => void): void;
}

export const icon = (name: IconName, classes = 'sm') => anyIcon(name, classes);

export interface Option {
  value: string;
  label: string;
}

/**
 * `selected` is set as a property, which moves the live selection; the attribute would only set
 * the initial one.
 */
export const selectView = (id: string, rows: readonly Option[], value: string, choose: (value: string) => void) => html`
  <select id=${id} @change=${(event: Event) => choose((event.target as HTMLSelectElement).value)}>
    ${rows.map((row) => html`<option value=${row.value} .selected=${row.value === value}>${row.label}</option>`)}
  </select>`;

/**
 * The click reports the opposite of the state that was drawn.
 */
export const switchView = (id: string, label: string, isOn: boolean, set: (on: boolean) => void) => html`
  <button id=${id} class="sw ${isOn ? 'is-on' : ''}" role="switch" aria-checked=${isOn} aria-label=${label}
    @click=${() => set(!isOn)}></button>`;

export const chipsView = (rows: readonly Option[], value: string, choose: (value: string) => void) => html`
  <div class="chips">${rows.map(
    (row) => html`
      <button class="chip ${row.value === value ? 'is-on' : ''}" aria-pressed=${row.value === value} title=${row.label}
        @click=${() => choose(row.value)}>${row.label}</button>`,
  )}</div>`;

/**
 * `view` is a function so that it is built only if wanted. Conditions such as 0 or an empty string
 * draw nothing, not themselves.
 */
export const when = (condition: unknown, view: () => TemplateResult): View => (condition ? view() : nothing);
