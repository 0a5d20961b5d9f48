import { html, type TemplateResult } from 'lit-html';

/** "=" kept, "-" taken out, "+" put in. */
export type DiffPart = readonly [operation: '=' | '-' | '+', text: string];

/** A larger table would keep the window from answering; the text is then shown without marks. */
const MOST_CELLS = 1_200_000;

interface Token {
  text: string;
  /** Without case and punctuation: "There." and "there" are the same word. */
  key: string;
}

const tokens = (text: string): Token[] =>
  (text.match(/\s+|\S+/g) ?? []).map((piece) => ({
    text: piece,
    key: piece.toLowerCase().replace(/[^\p{L}\p{N}]/gu, ''),
  }));

/** The word-by-word way from one text to the other; none when they are too long. */
export function wordDiff(before: string, after: string): DiffPart[] | null {
  const old = tokens(before);
  const now = tokens(after);
  if (old.length * now.length > MOST_CELLS) return null;

  // The longest common rest of both texts, from every pair of places on.
  const width = now.length + 1;
  const common = new Uint32Array((old.length + 1) * width);
  const at = (i: number, j: number) => common[i * width + j] ?? 0;
  const isSame = (i: number, j: number) => old[i]?.key === now[j]?.key;
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      common[i * width + j] = isSame(i, j) ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
    }
  }

  const parts: [DiffPart[0], string][] = [];
  const put = (operation: DiffPart[0], token: Token | undefined) => {
    const last = parts.at(-1);
    if (last?.[0] === operation) last[1] += token?.text ?? '';
    else parts.push([operation, token?.text ?? '']);
  };
  let i = 0;
  let j = 0;
  while (i < old.length || j < now.length) {
    if (i < old.length && j < now.length && isSame(i, j)) {
      put('=', now[j++]);
      i++;
    } else if (j >= now.length || (i < old.length && at(i + 1, j) >= at(i, j + 1))) put('-', old[i++]);
    else put('+', now[j++]);
  }
  return parts;
}

/** What was said against what was made of it in the same language; none when one of them is missing. */
export function diffPair(texts: { raw: string; styled: string; corrected: string }): [string, string] | null {
  const before = texts.raw.trim();
  const after = texts.corrected.trim() || texts.styled.trim();
  return before && after ? [before, after] : null;
}

/** `unchanged` is the line that tells that no word was touched. */
export function renderDiff(before: string, after: string, unchanged: string): TemplateResult {
  const parts = wordDiff(before, after);
  if (!parts) return html`${after}`;
  if (parts.every(([operation, text]) => operation === '=' || !text.trim())) {
    return html`<p class="diff-none">${unchanged}</p>`;
  }
  return html`${parts.map(([operation, text]) => {
    if (operation === '=' || !text.trim()) return text;
    return operation === '-' ? html`<del>${text}</del>` : html`<ins>${text}</ins>`;
  })}`;
}
