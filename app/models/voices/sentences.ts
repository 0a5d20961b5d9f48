const MARKS = '.,!?;:…。！？，；：';
/** A mark between two digits belongs to the number: "3.5", "1,000", "5:30". */
const CLAUSE = new RegExp(`(?:[^${MARKS}]|(?<=\\d)[.,:](?=\\d))+[${MARKS}]*`, 'gu');
const CLOSING = new RegExp(`[${MARKS}]*$`, 'u');
const SENTENCE_END = /[.!?…。！？]/u;
const EAST_ASIAN = /[\u3040-\u30ff\u4e00-\u9fff]/u;

/** What the voices know of the fullwidth marks. */
const PLAIN: Record<string, string> = { '。': '.', '！': '!', '？': '?', '，': ',', '；': ';', '：': ':' };

/** The first sound should come soon, so the first clause may be short. */
const FIRST_WORDS = 3;
const LATER_WORDS = 5;

function countWords(words: string): number {
  const spaced = words.split(/\s+/).length;
  return EAST_ASIAN.test(words) ? spaced + words.length / 2 : spaced;
}

/**
 * A text as the sounds that a voice is handed, piece by piece, each with its closing mark. `byClause`: a comma ends a
 * piece too, once it holds a few words.
 */
export function toSentences(text: string, soundsOf: (words: string) => string, byClause: boolean): string[] {
  const sentences: string[] = [];
  let parts: string[] = [];
  let words = 0;
  const close = () => {
    if (parts.length > 0) sentences.push(parts.join(' '));
    parts = [];
    words = 0;
  };

  for (const [found] of text.matchAll(CLAUSE)) {
    const clause = found.trim();
    const marks = CLOSING.exec(clause)?.[0] ?? '';
    const said = clause.slice(0, clause.length - marks.length).trim();
    const sounds = said && soundsOf(said);
    if (sounds) {
      const mark = marks.charAt(0);
      parts.push(sounds + (PLAIN[mark] ?? mark));
      words += countWords(said);
    }
    const enough = words >= (sentences.length === 0 ? FIRST_WORDS : LATER_WORDS);
    if (SENTENCE_END.test(marks) || (byClause && marks && enough)) close();
  }
  close();
  return sentences;
}
