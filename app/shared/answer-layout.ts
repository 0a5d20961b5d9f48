import { emphasis, inline, isWord, type Span } from './answer-spans';
import { isBlank } from './white-space';

export { inline, type Span };

export interface ListItem {
  /** As written: "-", "2." */
  marker: string;
  ordered: boolean;
  level: 0 | 1;
  text: Span[];
  details: Span[][];
}

export type AnswerBlock =
  | { type: 'paragraph' | 'quote'; lines: Span[][] }
  | { type: 'heading'; level: number; text: Span[] }
  | { type: 'list'; items: ListItem[] }
  | { type: 'table'; header: boolean; rows: Span[][][] }
  | { type: 'code'; lines: string[] }
  | { type: 'rule' };

/** What an answer holds from here on is written into the field, never shown or spoken. */
export const INSERT_MARKER = '###TEXT###';

const FENCE = /^[ \t]*```/;
const HEADING = /^(#{1,6}) +(.+)$/s;
const RULE = /^[ \t]*([-*_])(?:[ \t]*\1){2,}$/;
const TABLE_SEPARATOR = /^(?=.*-)[|:\- \t]+$/;
const ITEM = /^([ \t]*)([-*+•–]|\d{1,3}[.)])[ \t]+(.+)$/s;
const PARTIAL_OPENER = /^[ \t]*(?:[-*+•–]|\d{1,3}[.)]?|\||#{1,6}|>|`{1,2})$/;
const MARKER_WRAPPING = /^[ \t*_`#>-]*$/;
const ENDS = /[.!?…:;,։՞。？！؟]$/;
const ARMENIAN = /[\u0531-\u058f]/;

const trim = (line: string) => line.replace(/^[ \t]+|[ \t]+$/g, '');
const splitLines = (text: string) =>
  text
    .replaceAll('\r\n', '\n')
    .split('\n')
    .map((line) => line.replace(/[ \t]+$/, ''));
const indent = (line: string) =>
  Array.from(/^[ \t]*/.exec(line)?.[0] ?? '').reduce((width, character) => width + (character === '\t' ? 4 : 1), 0);
const isItem = (line: string) => ITEM.test(line) && !RULE.test(line);
const startsBlock = (line: string) =>
  FENCE.test(line) || HEADING.test(line) || /^[>|]/.test(line) || RULE.test(line) || ITEM.test(line);

/** Each takes its lines from the front and gives the block, or none when nothing is in it. */
function code(lines: string[]): AnswerBlock | null {
  lines.shift();
  const end = lines.findIndex((line) => FENCE.test(line));
  const taken = lines.splice(0, end < 0 ? lines.length : end);
  lines.shift();
  while (taken.length && !taken.at(-1)) taken.pop();
  return taken.length ? { type: 'code', lines: taken } : null;
}

function takeWhile(lines: string[], belongs: (line: string) => boolean): string[] {
  const end = lines.findIndex((line) => !belongs(line));
  return lines.splice(0, end < 0 ? lines.length : end);
}

function quote(lines: string[]): AnswerBlock | null {
  const taken = takeWhile(lines, (line) => line.startsWith('>')).map((line) => trim(line.slice(1)));
  const said = taken.filter(Boolean).map(inline);
  return said.length ? { type: 'quote', lines: said } : null;
}

function table(lines: string[]): AnswerBlock | null {
  const rows: Span[][][] = [];
  let header = false;
  for (const [index, line] of takeWhile(lines, (line) => line.startsWith('|')).entries()) {
    if (TABLE_SEPARATOR.test(line)) header ||= index === 1 && rows.length === 1;
    else {
      const cells = trim(line)
        .replace(/^\||\|$/g, '')
        .split('|');
      rows.push(cells.map((cell) => inline(trim(cell))));
    }
  }
  return rows.length ? { type: 'table', header, rows } : null;
}

function list(lines: string[]): AnswerBlock {
  const items: ListItem[] = [];
  for (let line = lines[0]; line !== undefined; line = lines[0]) {
    const goesOn = line ? !FENCE.test(line) && !RULE.test(line) : isItem(lines[1] ?? '');
    if (!goesOn) break;
    const [, space = '', marker = '', text = ''] = ITEM.exec(line) ?? [];
    if (marker) {
      const level = indent(space) < 2 ? 0 : 1;
      items.push({ marker, ordered: /^\d/.test(marker), level, text: inline(trim(text)), details: [] });
    } else if (line && indent(line) >= 2) items.at(-1)?.details.push(inline(trim(line)));
    else if (line) break;
    lines.shift();
  }
  return { type: 'list', items };
}

function paragraph(lines: string[]): AnswerBlock {
  const first = lines.shift() ?? '';
  const more = takeWhile(lines, (line) => Boolean(line) && !startsBlock(line));
  return { type: 'paragraph', lines: [first, ...more].map((line) => inline(trim(line))) };
}

function block(lines: string[]): AnswerBlock | null {
  const line = lines[0] ?? '';
  if (FENCE.test(line)) return code(lines);
  const heading = HEADING.exec(line);
  if (heading?.[1] && heading[2]) {
    lines.shift();
    return { type: 'heading', level: heading[1].length, text: inline(trim(heading[2])) };
  }
  if (line.startsWith('>')) return quote(lines);
  if (RULE.test(line)) {
    lines.shift();
    return { type: 'rule' };
  }
  if (line.startsWith('|')) return table(lines);
  return ITEM.test(line) ? list(lines) : paragraph(lines);
}

/** An agent's answer, in its small subset of Markdown, as blocks to draw. */
export function parse(text = ''): AnswerBlock[] {
  const lines = splitLines(text);
  const blocks: AnswerBlock[] = [];
  while (lines.length) {
    const found = lines[0] ? block(lines) : null;
    if (found) blocks.push(found);
    else if (!lines[0]) lines.shift();
  }
  return blocks;
}

function spansText(spans: readonly Span[], withAddresses: boolean): string {
  return spans
    .map(({ text, link }, index) => {
      if (!withAddresses || !link || spans[index + 1]?.link === link) return text;
      let first = index;
      while (first > 0 && spans[first - 1]?.link === link) first -= 1;
      const words = spans.slice(first, index + 1).map((span) => span.text);
      return words.join('') === link ? text : `${text} (${link})`;
    })
    .join('');
}

const written = (spans: readonly Span[]) => spansText(spans, true);
const heard = (spans: readonly Span[]) => spansText(spans, false);

function plainItem({ ordered, marker, level, text, details }: ListItem): string {
  const space = level ? '   ' : '';
  const lines = details.map((detail) => `${space}   ${written(detail)}`);
  return [`${space}${ordered ? marker : '•'} ${written(text)}`, ...lines].join('\n');
}

function plainBlock(found: AnswerBlock): string {
  switch (found.type) {
    case 'paragraph':
    case 'quote':
      return found.lines.map(written).join('\n');
    case 'heading':
      return written(found.text);
    case 'code':
      return found.lines.join('\n');
    case 'table':
      return found.rows.map((row) => row.map(written).filter(Boolean).join(' · ')).join('\n');
    case 'list':
      return found.items.map(plainItem).join('\n');
    case 'rule':
      return '';
  }
}

export const plain = (text = '') => parse(text).map(plainBlock).filter(Boolean).join('\n\n');

export const copyText = (answer = '', insert = '') => (isBlank(insert) ? plain(answer) : insert);

/** The part before the text for the field; marks that only wrap the marker go with it. */
export function speakable(text = ''): string {
  const marker = text.indexOf(INSERT_MARKER);
  if (marker < 0) return text;
  const line = text.lastIndexOf('\n', marker - 1) + 1;
  return text.slice(0, MARKER_WRAPPING.test(text.slice(line, marker)) ? line : marker);
}

function said(line: string): string {
  const words = line
    .replace(/ [·—] /g, ', ')
    .replace(/\*\*|`/g, '')
    .replace(/[ \t]+/g, ' ')
    .trim();
  if (!words || ENDS.test(words)) return words;
  return words + (ARMENIAN.test(words) ? '։' : '.');
}

/** What is read aloud: the lead, else the first items of the list that the answer opens with. */
export function spoken(text = ''): string {
  const blocks = parse(speakable(text));
  const things = blocks.findIndex(({ type }) => type === 'list' || type === 'table');
  const lead = (things < 0 ? blocks : blocks.slice(0, things))
    .flatMap((found) => (found.type === 'paragraph' || found.type === 'quote' ? found.lines : []))
    .map(heard);
  const first = blocks[things];
  const items = first?.type === 'list' ? first.items.filter(({ level }) => level === 0).slice(0, 3) : [];
  const lines = Array.from(lead.join('')).some(isWord) ? lead : items.map((item) => heard(item.text));
  return lines.map(said).filter(Boolean).join(' ');
}

/** The line without the marks that nothing closes yet. */
function withoutOpenMarks(line: readonly string[]): string {
  let kept = '';
  let next = 0;
  for (let at = 0; at < line.length; at = next) {
    const star = line[at] === '*' ? emphasis(line, at) : null;
    next = at + (star?.length ?? 1);
    if (line[at] === '\\' && '*_`[#'.includes(line[next] ?? ' ')) next += 1;
    else if (line[at] === '`') {
      next = line.indexOf('`', next) + 1;
      if (next === 0) return kept + line.slice(at + 1).join('');
    } else if (star && star.end >= 0) next = star.end + star.length;
    else if (star?.opens) continue;
    kept += line.slice(at, next).join('');
  }
  return kept;
}

/** An answer that is still coming, without the marks that its last line has opened and not yet closed. */
export function streamingText(text = ''): string {
  const whole = text.replaceAll('\r\n', '\n');
  const start = whole.lastIndexOf('\n') + 1;
  const last = whole.slice(start);
  const fences = whole
    .slice(0, start)
    .split('\n')
    .filter((line) => FENCE.test(line)).length;
  if (fences % 2 === 1 || FENCE.test(last)) return text;
  // Marks at its end may open something, or be half of what closes it.
  return whole.slice(0, start) + withoutOpenMarks(Array.from(last.replace(/[ \t*`]+$/, '')));
}

/** The blocks so far, and what of them may be read aloud: a last line may still turn into a list. */
export function streaming(text = ''): { blocks: AnswerBlock[]; spoken: string } {
  const shown = streamingText(text);
  const start = shown.lastIndexOf('\n') + 1;
  const isOpener = PARTIAL_OPENER.test(shown.slice(start).replace(/[ \t]+$/, ''));
  return { blocks: parse(shown), spoken: spoken(isOpener ? shown.slice(0, start) : shown) };
}
