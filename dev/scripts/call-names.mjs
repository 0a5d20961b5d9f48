// Writes the words by which a dictation is known as a request to the product's own agent.
import { writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** Each sound of "Murvo" in all its spellings. Recognisers double consonants, never vowels. */
const SPELLINGS = [
  [['m', 'mm'], ['u'], ['r', 'rr'], ['v', 'vv'], ['o']],
  [['м', 'мм', 'мь'], ['у', 'ю'], ['р', 'рр'], ['в', 'вв'], ['о']],
  [['մ', 'մմ'], ['ու'], ['ր', 'րր', 'ռ', 'ռռ'], ['վ', 'վվ'], ['օ', 'ո']],
];

/** Greetings and fillers that may come before the name, without marks: "hey", "привет", "հեյ". */
const SKIP =
  'ah ahm ahoj allo ciao eh ehi ehm er erm euh hallo hej hello hey hi hm hmm hoi hola oh oi ok okay okey ola oye salut ' +
  'uh uhm um umm yo yy yyy ıı ııı агов алло геи мм ммм ну ои ок оке океи привет хеи э эи эм ээ բարեւ էյ ը ըը լսի հեյ օքեյ';

const combine = (sounds) =>
  sounds.reduce((begun, sound) => begun.flatMap((start) => sound.map((next) => start + next)), ['']);

const list = (name, words) =>
  `export const ${name} = [\n${[...new Set(words)]
    .sort()
    .map((word) => `  '${word}',\n`)
    .join('')}];\n`;

writeFileSync(
  fileURLToPath(new URL('../../app/agents/call-name-forms.ts', import.meta.url)),
  [
    '// Written by dev/scripts/call-names.mjs.\n',
    list('MURVO_FORMS', SPELLINGS.flatMap(combine)),
    '\n',
    list('SKIP_WORDS', SKIP.split(' ')),
  ].join(''),
);
