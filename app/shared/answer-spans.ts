import { WHITE } from './white-space';

/** A piece of one line. */
export interface Span {
  text: string;
  bold?: true;
  italic?: true;
  code?: true;
  link?: string;
}

type Style = Omit<Span, 'text'>;

const ESCAPABLE = '*_`[#';
const LINK = new RegExp(`^\\[([^\\]]+)\\]\\(([^)${WHITE}]+)\\)`, 'u');

export const isWord = (character = '') => /^[\p{L}\p{Nd}]$/u.test(character);
const isBlank = (character?: string) => character === ' ' || character === '\t';
const isContent = (character?: string) => character !== undefined && !isBlank(character);
const isEscape = (line: readonly string[], at: number) =>
  line[at] === '\\' && line[at + 1] !== undefined && ESCAPABLE.includes(line[at + 1] ?? '');

/** Where the emphasis that was opened before `start` closes; -1 for nowhere. */
function closing(line: readonly string[], start: number, mark: string, isDouble: boolean): number {
  for (let at = start; at < line.length; at++) {
    if (isEscape(line, at)) {
      at += 1;
      continue;
    }
    if (line[at] !== mark || at === start) continue;
    if (isDouble) {
      if (line[at + 1] !== mark) continue;
      while (line[at + 2] === mark) at += 1;
      if (!isBlank(line[at - 1]) && (mark === '*' || !isWord(line[at + 2]))) return at;
      at += 1;
    } else if (line[at + 1] !== mark && line[at - 1] !== mark && !isBlank(line[at - 1]) && !isWord(line[at + 1])) {
      return at;
    }
  }
  return -1;
}

/** An opening star or underscore at this place: its length and where it closes. */
export function emphasis(line: readonly string[], at: number): { length: 1 | 2; end: number; opens: boolean } | null {
  const mark = line[at];
  if (mark !== '*' && mark !== '_') return null;
  const length = line[at + 1] === mark ? 2 : 1;
  const mayStart = (length === 2 && mark === '*') || !isWord(line[at - 1]);
  const opens = mayStart && isContent(line[at + length]);
  return { length, opens, end: opens ? closing(line, at + length, mark, length === 2) : -1 };
}

const sameStyle = (a: Span, b: Style) =>
  a.bold === b.bold && a.italic === b.italic && a.code === b.code && a.link === b.link;

function add(spans: Span[], text: string, style: Style): void {
  const last = spans.at(-1);
  if (!text) return;
  if (last && sameStyle(last, style)) last.text += text;
  else spans.push({ ...style, text });
}

function inlineInto(spans: Span[], line: readonly string[], style: Style): void {
  let at = 0;
  while (at < line.length) {
    const character = line[at] ?? '';
    if (isEscape(line, at)) {
      add(spans, line[at + 1] ?? '', style);
      at += 2;
      continue;
    }
    const codeEnd = character === '`' ? line.indexOf('`', at + 1) : -1;
    if (codeEnd > at + 1) {
      add(spans, line.slice(at + 1, codeEnd).join(''), { ...style, code: true });
      at = codeEnd + 1;
      continue;
    }
    const found = emphasis(line, at);
    if (found) {
      const kind = found.length === 2 ? 'bold' : 'italic';
      if (found.end >= 0 && !style[kind]) {
        inlineInto(spans, line.slice(at + found.length, found.end), { ...style, [kind]: true });
        at = found.end + found.length;
      } else {
        add(spans, character.repeat(found.length), style);
        at += found.length;
      }
      continue;
    }
    const link = character === '[' && !style.link ? LINK.exec(line.slice(at).join('')) : null;
    if (link?.[1] && link[2]) {
      inlineInto(spans, Array.from(link[1]), { ...style, link: link[2] });
      at += Array.from(link[0]).length;
      continue;
    }
    add(spans, character, style);
    at += 1;
  }
}

/** Reads one line. Characters are whole ones, also outside the basic plane. */
export function inline(line: string): Span[] {
  const spans: Span[] = [];
  inlineInto(spans, Array.from(line), {});
  return spans;
}
