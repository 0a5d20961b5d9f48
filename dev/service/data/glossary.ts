/** English, German, Russian: for calls on trial. Endings and word order are left to the reader. */
const WORDS = `
a ein –|an ein –|the die –|i ich я|you du ты|he er он|she sie она|it es это|we wir мы|they sie они|them sie их|his sein его
her ihr её|my mein мой|your dein твой|our unser наш|this dies это|that das то|there da там|here hier здесь|who wer кто
what was что|how wie как|when wann когда|where wo где|why warum почему|much viel много|many viele много|all alle все
am bin –|is ist –|are sind –|was war был|were waren были|be sein быть|been gewesen был|have haben иметь|has hat имеет
had hatte имел|do tun делать|did tat делал|will wird будет|would würde бы|can kann может|might könnte мог|must muss должен
go geh иди|come komm приди|say sag скажи|see sieh смотри|know weiß знаю|think denke думаю|want will хочу|need brauche нужно
give gib дай|take nimm возьми|make mach сделай|send schick пошли|call ruf позвони|wait warte подожди|help hilf помоги
consider überlegen подумать|made gemacht сделал|and und и|or oder или|but aber но|not nicht не|no nein нет|yes ja да
if wenn если|then dann тогда|than als чем|so so так|even sogar даже|rather eher скорее|unless außer если
to zu к|in in в|on auf на|at bei у|for für для|of von из|with mit с|from von от|up auf вверх|down ab вниз
forward vorwärts вперёд|back zurück назад|left links налево|right rechts направо|now jetzt сейчас|today heute сегодня
tomorrow morgen завтра|monday Montag понедельник|friday Freitag пятница|day Tag день|week Woche неделя|time Zeit время
one eins один|two zwei два|three drei три|four vier четыре|five fünf пять|six sechs шесть|seven sieben семь|eight acht восемь
nine neun девять|ten zehn десять|hundred hundert сто|meter Meter метр|meters Meter метров|man Mann человек|woman Frau женщина
young jung молодой|old alt старый|good gut хороший|bad schlecht плохой|ill schlecht плохо|cold kalt холодный|new neu новый
great groß большой|small klein маленький|power Macht власть|leisure Muße досуг|heart Herz сердце|selfish selbstsüchtig эгоистичный
himself selbst сам|mister Herr господин|please bitte пожалуйста|thanks danke спасибо|hello hallo привет`;

/**
 * The trim drops the line break after the opening backtick, which would otherwise give an empty
 * first row. A row is split at each space, so every translation has to be a single word.
 */
const rows = WORDS.trim()
  .split(/[|\n]/)
  .map((row) => row.split(' '));

/**
 * `column` is the place of the language in the list: 0 picks the German word, 1 the Russian one. A
 * further language needs its code here and its word at the same place in every row.
 */
const GLOSSARIES = new Map(
  ['de', 'ru'].map((language, column) => [
    language,
    new Map(rows.map(([english = '', ...words]) => [english, words[column] ?? ''])),
  ]),
);

/** A text that is mostly unknown would not be a translation. */
const LEAST_KNOWN = 0.5;

/** Word by word; what the list lacks stays English. Empty: this service can't. */
export function translateWords(text: string, language: string): string {
  // Only the part before the hyphen counts, so "de-AT" uses the German list.
  const glossary = GLOSSARIES.get(language.split('-')[0] ?? '');
  const words = text.match(/[\w']+/g) ?? [];
  // Counted by occurrence, not by distinct word, and in lower case, as the keys are.
  const known = words.filter((word) => glossary?.has(word.toLowerCase())).length;
  // Exactly half is enough: of "we go to Berlin" 3 of 4 words are known, and 2 would do. A text
  // without any words passes, as 0 is not below 0.
  if (!glossary || known < LEAST_KNOWN * words.length) return '';
  // A dash in the list marks a word without a counterpart and is removed here.
  const said = text.replace(/[\w']+/g, (word) => (glossary.get(word.toLowerCase()) ?? word).replace('–', ''));
  const tidy = said.replace(/\s+/g, ' ').trim();
  return tidy.charAt(0).toUpperCase() + tidy.slice(1);
}
