/*
 * Turns an answer's text into lit-html templates. The shared parser cuts the text into blocks,
 * `draw` picks the markup for each, and the helpers work down from lists and table rows to single
 * spans. Nothing is kept between calls, so an answer that is still coming is parsed and drawn
 * whole each time.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { type AnswerBlock, type ListItem, parse, type Span, streamingText } from '../../shared/answer-layout';

/**
 * Each mark wraps what is drawn so far, so code ends up innermost and the link outermost. A span
 * without marks stays a plain string.
 */
function piece({ text, code, italic, bold, link }: Span): TemplateResult | string {
  let drawn: TemplateResult | string = text;
  if (code) drawn = html`<code dir="ltr">${drawn}</code>`;
  if (italic) drawn = html`<em>${drawn}</em>`;
  if (bold) drawn = html`<b>${drawn}</b>`;
  // Shown, never followed.
  return link ? html`<u title=${link}>${drawn}</u>` : drawn;
}
const line = (spans: readonly Span[]) => spans.map(piece);
const lines = (all: readonly Span[][]) => all.map((spans, index) => [index ? html`<br />` : nothing, line(spans)]);

/** One width for the markers of the whole list. */
function markerWidth(items: readonly ListItem[]): string {
  // A bullet counts as one character, whatever its marker holds. "9." needs no class, "10." gives
  // is-wide and "100." is-widest; an empty list gets none.
  const longest = Math.max(...items.map(({ ordered, marker }) => (ordered ? marker.length : 1)));
  return longest >= 4 ? 'is-widest' : longest === 3 ? 'is-wide' : '';
}

const item = ({ ordered, marker, level, text, details }: ListItem) => html`
  <li class=${level ? 'is-inner' : ''}>
    <span class="num">${ordered ? marker : '•'}</span>
    <span>
      ${details.length ? html`<b>${line(text)}</b>` : line(text)}
      ${details.map((detail) => html`<small>${line(detail)}</small>`)}
    </span>
  </li>`;

function row(cells: readonly Span[][], isHeader: boolean): TemplateResult {
  // Empty cells go before the dots are placed, so "a", nothing and "c" read "a · c".
  const filled = cells.filter((cell) => cell.length);
  const drawn = filled.map((cell, index) => [index ? ' · ' : '', line(cell)]);
  return html`<p>${isHeader ? html`<b>${drawn}</b>` : drawn}</p>`;
}

function draw(block: AnswerBlock): TemplateResult {
  switch (block.type) {
    case 'paragraph':
      return html`<p>${lines(block.lines)}</p>`;
    case 'heading':
      return html`<p><b>${line(block.text)}</b></p>`;
    case 'quote':
      return html`<blockquote>${lines(block.lines)}</blockquote>`;
    case 'rule':
      return html`<hr />`;
    case 'code':
      return html`<pre dir="ltr">${block.lines.join('\n')}</pre>`;
    case 'table':
      return html`<div>${block.rows.map((cells, index) => row(cells, block.header && index === 0))}</div>`;
    case 'list':
      return html`<ul class=${markerWidth(block.items)}>${block.items.map(item)}</ul>`;
  }
}

/** An agent's answer, made of texts only: nothing in it can become markup. */
export const drawAnswer = (text: string, isComing: boolean) => parse(isComing ? streamingText(text) : text).map(draw);
