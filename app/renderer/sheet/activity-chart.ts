/*
 * Draws the daily word counts as an SVG curve, with a heading, a trend badge and a table of the
 * same numbers. `createActivityChart` returns the render function: it pads the days, and `drawing`
 * and `pointer` then work out the same points from that padded list. What lasts between renders is
 * the pointed day. A pointer move changes it through `follow` and `point`, which asks for a
 * redraw, and the next render reads it.
 */
import { html, nothing, svg } from 'lit-html';
import {
  BASE_LINE,
  CHART_H,
  CHART_W,
  DAILY_WINDOW,
  type Day,
  padDaily,
  pointsOf,
  smoothPath,
  trendPercent,
} from './activity';
import type { Sheet } from './sheet';

const GRID = [20, 90, BASE_LINE];

/** Words a day over two weeks; the day under the pointer tells its number. */
export function createActivityChart({ engine, text, redraw }: Sheet) {
  // Index into the padded days, null while the pointer is away. It outlives a render, so the list
  // may have become shorter since; lookups with it allow for a missing day.
  let pointed: number | null = null;

  const language = () => engine.language.uiLang();

  function shortDate(date: string): string {
    // With a time but no zone the date is read as local; a bare date would be read as UTC and show
    // the day before in zones west of it.
    const day = new Date(`${date}T00:00`);
    if (Number.isNaN(day.getTime())) return date;
    return day.toLocaleDateString(language(), { month: 'short', day: 'numeric' });
  }

  function point(next: number | null) {
    if (next === pointed) return;
    pointed = next;
    redraw();
  }

  function follow({ currentTarget, clientX }: PointerEvent, last: number) {
    if (!(currentTarget instanceof Element)) return;
    const { left, width } = currentTarget.getBoundingClientRect();
    // The share of the width is held between 0 and 1, so the index stays between 0 and `last`: 100
    // px into a plot of 300 px with `last` 13 gives 4.33, so day 4. A width of zero would divide
    // by zero.
    if (width > 0) point(Math.round(Math.min(1, Math.max(0, (clientX - left) / width)) * last));
  }

  /** A line without length has round ends that the layout cannot stretch. */
  const dot = ([x, y]: readonly [number, number], size: number, classes: string) =>
    svg`<path class="dot-of ${classes}" stroke-width=${size} d="M${x.toFixed(1)} ${y.toFixed(1)}h0" />`;

  function drawing(days: readonly Day[]) {
    const points = pointsOf(days);
    const curve = smoothPath(points);
    const [first, last] = [points[0], points.at(-1)];
    if (!first || !last) return nothing;
    const area = `${curve}L${last[0].toFixed(1)} ${BASE_LINE}L${first[0].toFixed(1)} ${BASE_LINE}Z`;
    // The last day always has a dot, and the pointed one comes after it and so lies on top. The
    // set keeps one dot when both are the same day.
    const shown = [...new Set([points.length - 1, pointed ?? points.length - 1])];
    return html`
      <svg viewBox="0 0 ${CHART_W} ${CHART_H}" preserveAspectRatio="none" aria-hidden="true">
        <linearGradient id="activity-fill" x1="0" y1="0" x2="0" y2="1"><stop offset="0" /><stop offset="1" /></linearGradient>
        ${GRID.map((y) => svg`<path class="grid-of" d="M0 ${y}H${CHART_W}" />`)}
        <path fill="url(#activity-fill)" d=${area} /><path class="curve" d=${curve} />
        ${shown.map((at) => {
          const place = points[at] ?? last;
          const size = at === points.length - 1 ? 8 : 5;
          return svg`${dot(place, size, '')}${days[at]?.words === 0 ? dot(place, size - 3, 'is-none') : nothing}`;
        })}
      </svg>`;
  }

  function pointer(days: readonly Day[]) {
    const day = pointed === null ? undefined : days[pointed];
    const place = pointed === null ? undefined : pointsOf(days)[pointed];
    if (!day || !place) return nothing;
    // The viewBox is stretched without keeping its proportions, so a share of `CHART_W` serves as
    // a share of the width: x 300 of 600 gives 50%.
    const left = `left: ${(place[0] / CHART_W) * 100}%`;
    return html`
      <i class="guide" .style=${left}></i>
      <span class="guide-tip" .style=${left}>${shortDate(day.date)} · ${day.words.toLocaleString(language())}</span>`;
  }

  return (daily: readonly Day[] = []) => {
    const days = padDaily(daily);
    const label = text('insChartLabel').replace('%1$d', String(days.length || DAILY_WINDOW));
    const trend = trendPercent(days);
    // The arrow carries the sign and the number goes without it: -37 becomes ▼ and 37. A null
    // trend is written as 0 here, but the badge is then left out below.
    const badge = text('insChartTrend')
      .replace('%1$s', (trend ?? 0) < 0 ? '▼' : '▲')
      .replace('%2$d', String(Math.abs(trend ?? 0)))
      .replace('%%', '%');
    if (days.length === 0) {
      return html`<section class="card activity"><p class="cap">${label}</p><p class="dim">${text('insChartToday')}</p></section>`;
    }
    const peak = Math.max(0, ...days.map(({ words }) => words));
    return html`
      <section class="card activity">
        <header class="line-of">
          <p class="cap grow">${label}</p><span class="count">↑ ${peak.toLocaleString(language())}</span>
          ${trend === null ? nothing : html`<span class=${trend < 0 ? 'is-falling' : 'is-rising'}>${badge}</span>`}
        </header>
        <div class="plot" @pointermove=${(event: PointerEvent) => follow(event, days.length - 1)} @pointerleave=${() => point(null)}>
          ${drawing(days)} ${pointer(days)}
        </div>
        <footer class="line-of ss" aria-hidden="true">
          <span class="grow">${shortDate(days[0]?.date ?? '')}</span>
          <span class="grow">${shortDate(days[Math.floor((days.length - 1) / 2)]?.date ?? '')}</span>
          <span>${text('insChartToday')}</span>
        </footer>
        <table class="unseen">
          <caption>${label}</caption>
          ${days.map(({ date, words }) => html`<tr><th scope="row">${shortDate(date)}</th><td>${words}</td></tr>`)}
        </table>
      </section>`;
  };
}
