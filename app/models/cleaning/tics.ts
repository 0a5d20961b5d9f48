/**
 * Keeps filler phrases as one string per language and splits them on loading into a map from
 * language code to list. The split is at a comma with a space, so strings joined by `+` need that
 * separator at the seam.
 */
const ROWS = {
  ru:
    'ну, вот, типа, короче, короче говоря, как бы, это самое, в общем, значит, так сказать, как его, ну вот, ' +
    'ну короче, вот короче',
  uk: 'ну, от, типу, коротше, як би, це саме, загалом, значить',
  en: 'like, you know, i mean, basically, literally, kind of, sort of, well, you see, so, so like',
  es: 'o sea, pues, este, bueno, tipo, en plan, digamos',
  de: 'also, halt, quasi, sozusagen, irgendwie, weißt du',
  fr: 'genre, du coup, en fait, bah, ben, tu vois, quoi',
  it: 'cioè, tipo, praticamente, insomma, diciamo, allora',
  pt: 'tipo, né, então, sabe, tipo assim',
  tr: 'yani, işte, şey',
  pl: 'wiesz, jakby, no wiesz',
};

/** What people say between commas without meaning it, by language. */
export const TICS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries(ROWS).map(([language, phrases]) => [language, phrases.split(', ')]),
);
