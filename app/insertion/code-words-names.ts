const words = (list: string) => new Set(list.trim().split(/\s+/));

/** Far more often plain speech than part of a name. */
const EVERYDAY = words(`
  a an the and or but if then else is are was were be been being do does did done has have had get set put add new
  old all any some no not on off in out up down to of for from by with as at into onto over under this that these
  those it its my your our their his her one two three first last next prev previous more less most can could will
  would should may might must make made go going come open close show hide start stop run end begin time day name
  type value values data item items list text line lines file files page user users true false null none yes ok
  good bad big small long short high low full empty main base top bottom left right use used using back take give
  look see find check call send work need want try keep let help turn move change update fix save load read write
  test now here there again still just only also very much many way thing things part side place point case number
  word words message messages home away same other own each every why how what when where
`);

/** Only code says these. */
const TECH = words(`
  id ids uuid url urls uri api apis db sql json xml html css http https ui ux io os ms utc jwt auth async sync
  config env dir src dst tmp len num str int bool enum impl init args params ctx req res err fn cb
`);

/** Too small to make a name with a word of code. */
const FUNCTION_WORD = words(`
  a an the and or but if then else is are was were be been being do does did done has have had to of for from by
  with as at into onto over under on off in out up down this that these those it its my your our their his her
`);

const plainWord = (word: string) => EVERYDAY.has(word) || /^[0-9]+$/.test(word);

/** The words that a name is spoken as: "getUserById" is "get user by id". */
export function partsOf(name: string): string[] {
  return name
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/([A-Z]+)([A-Z][a-z])/g, '$1 $2')
    .replace(/[_$-]+/g, ' ')
    .toLowerCase()
    .split(/\s+/)
    .filter(Boolean);
}

/** Whether somebody who says these words means the name and not the words. */
export function isNameWorthIt(parts: readonly string[]): boolean {
  const [first = '', second = ''] = parts;
  if (parts.length < 2 || parts.length > 6 || parts.some((word) => word.length > 24)) return false;
  if (parts.length > 2) return !parts.every(plainWord);
  if (!plainWord(first) && !plainWord(second)) return true;
  return (TECH.has(first) && !FUNCTION_WORD.has(second)) || (TECH.has(second) && !FUNCTION_WORD.has(first));
}

export interface Names {
  /** From the words as spoken, joined by blanks, to the name as the source writes it. */
  forms: ReadonlyMap<string, string>;
  /** The most words in any form. */
  maxWords: number;
}

const WORD = /[\p{L}\p{N}]+(?:['’]\p{L}+)?/gu;

interface Candidate {
  name: string;
  /** The words it takes, and where they stand in the text. */
  first: number;
  count: number;
  start: number;
  end: number;
}

/** Writes names as the source does: the longest first, then the leftmost. */
export function applyNames(text: string, { forms, maxWords }: Names): { text: string; names: string[] } {
  if (!text || forms.size === 0) return { text, names: [] };
  const taken = new Set<number>();
  const chosen: Candidate[] = [];
  for (const candidate of candidatesIn(text, forms, maxWords).sort((a, b) => b.count - a.count || a.first - b.first)) {
    const places = Array.from({ length: candidate.count }, (_, offset) => candidate.first + offset);
    if (places.some((place) => taken.has(place))) continue;
    for (const place of places) taken.add(place);
    chosen.push(candidate);
  }
  chosen.sort((a, b) => a.first - b.first);
  let written = '';
  let done = 0;
  for (const { name, start, end } of chosen) {
    written += text.slice(done, start) + name;
    done = end;
  }
  return { text: written + text.slice(done), names: chosen.map(({ name }) => name) };
}

function candidatesIn(text: string, forms: Names['forms'], maxWords: number): Candidate[] {
  const words = [...text.matchAll(WORD)].map((match) => ({
    word: match[0].toLowerCase(),
    start: match.index,
    end: match.index + match[0].length,
  }));
  const found: Candidate[] = [];
  words.forEach(({ word, start, end }, first) => {
    let form = word;
    let last = end;
    for (let count = 2; count <= maxWords; count++) {
      const next = words[first + count - 1];
      // A comma or a line break between two words cuts the name.
      if (!next || !/^[ \t]+$/.test(text.slice(last, next.start))) return;
      form += ` ${next.word}`;
      last = next.end;
      const name = forms.get(form);
      if (name !== undefined) found.push({ name, first, count, start, end: last });
    }
  });
  return found;
}
