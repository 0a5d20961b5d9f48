import { html, nothing, svg } from 'lit-html';
import type { U2 } from '../../u2';

const AXES = [
  { key: 'directness', name: 'Прямота', low: 'мягко', high: 'прямо' },
  { key: 'warmth', name: 'Теплота', low: 'сдержанно', high: 'тепло' },
  { key: 'formality', name: 'Формальность', low: 'по-свойски', high: 'официально' },
  { key: 'humor', name: 'Юмор', low: 'серьёзно', high: 'с юмором' },
  { key: 'verbosity', name: 'Многословность', low: 'коротко', high: 'подробно' },
] as const;

export type Axes = Readonly<Record<string, number>>;

const STEPS = 4;
const [LEAST, MIDDLE, MOST] = [1, 3, 5];

/** Where a value stands on its axis, from 0 to 1. Null: nobody knows, which is drawn in the middle. */
export const placeOf = (value: number | undefined): number | null =>
  typeof value === 'number' && value >= LEAST && value <= MOST ? (value - LEAST) / STEPS : null;

/** The value under the pointer. */
export const valueAt = (place: number): number => Math.round(Math.min(1, Math.max(0, place)) * STEPS) + LEAST;

/** The end that a value leans to. */
export const leaning = (place: number) => (place < 0.34 ? 'low' : place > 0.66 ? 'high' : null);

const KEYS: Readonly<Record<string, (value: number) => number>> = {
  ArrowLeft: (value) => value - 1,
  ArrowDown: (value) => value - 1,
  ArrowRight: (value) => value + 1,
  ArrowUp: (value) => value + 1,
  Home: () => LEAST,
  End: () => MOST,
};

const STOPS = [0, 25, 50, 75, 100].map((place) => svg`<circle class="stop" cx="${place}%" cy="11" r="2" />`);

/** Five lines, and where the person stands on each. With `set` they can be moved. */
export function axesView({ tr }: Pick<U2, 'tr'>, axes: Axes, set: ((key: string, value: number) => void) | null) {
  const percent = (part: number) => `${part * 100}%`;

  return html`
    <ul class="axes">
      ${AXES.map(({ key, name, ...poles }) => {
        const known = placeOf(axes[key]);
        const place = known ?? 0.5;
        const end = leaning(place);
        const told = end ? tr(poles[end]) : `${tr(poles.low)} / ${tr(poles.high)}`;

        function follow({ currentTarget, clientX }: PointerEvent) {
          if (!(currentTarget instanceof Element)) return;
          const { left, width } = currentTarget.getBoundingClientRect();
          set?.(key, valueAt((clientX - left) / width));
        }
        function grab(event: PointerEvent) {
          if (!set || event.button !== 0) return;
          (event.currentTarget as Element).setPointerCapture(event.pointerId);
          follow(event);
        }
        function step(event: KeyboardEvent) {
          const next = KEYS[event.key]?.(valueAt(place));
          if (!set || next === undefined) return;
          event.preventDefault();
          set(key, Math.min(MOST, Math.max(LEAST, next)));
        }
        return html`
          <li class="axis">
            <span class="tt">${tr(name)}</span>
            <svg role=${set ? 'slider' : 'img'} data-axis=${key} tabindex=${set ? 0 : nothing}
              aria-label=${set ? tr(name) : `${tr(name)}: ${told}`}
              aria-valuemin=${set ? LEAST : nothing} aria-valuemax=${set ? MOST : nothing}
              aria-valuenow=${set ? (axes[key] ?? MIDDLE) : nothing} aria-valuetext=${set ? told : nothing}
              @pointerdown=${grab} @keydown=${step}
              @pointermove=${(event: PointerEvent) => {
                if ((event.currentTarget as Element).hasPointerCapture(event.pointerId)) follow(event);
              }}>
              <line class="track" x1="0" x2="100%" y1="11" y2="11" />
              ${set ? STOPS : nothing}
              <rect class="lean" x=${percent(Math.min(place, 0.5))} y="9.5" width=${percent(Math.abs(place - 0.5))} height="3" />
              <circle class=${known === null ? 'is-unset' : ''} cx=${percent(place)} cy="11" r=${set ? 9 : 7.5} />
            </svg>
            <span class="poles">
              <span class=${end === 'low' ? 'is-lit' : ''}>${tr(poles.low)}</span>
              <span class=${end === 'high' ? 'is-lit' : ''}>${tr(poles.high)}</span>
            </span>
          </li>`;
      })}
    </ul>`;
}
