/** Everyday words of languages in Latin letters. Of two that fit equally well, the upper one is taken. */
const LATIN_WORDS = Object.entries({
  en: 'the and you to is it that of for in on what this have with are not can be we my me your will just do so but',
  es: 'que de el la los las y en es no por con para una un lo se me te mi está pero como más qué sí muy hay',
  de: 'der die das und ist nicht ich du sie es ein eine zu mit auf für den dem bitte kannst wir aber auch noch',
  fr: 'le la les et est je tu il elle pas que qui un une des du pour avec sur ce dans vous nous mais',
  it: 'il lo la gli le di che e è non un una per con sono ci mi ti si ma anche molto come',
  pt: 'o a os as de que e é não um uma para com por em do da no na você eu mas muito',
  nl: 'de het een en is niet ik je dat van op te met voor zijn wat maar ook dan',
  pl: 'i w nie to jest się na że z do co jak ale tak już mi ty jestem',
  tr: 've bir bu da de ne için ben sen o çok var değil ile mi',
  id: 'dan yang di ini itu tidak saya kamu ke dari ada untuk dengan akan',
  vi: 'và là của có không tôi bạn này một những được với cho',
  ro: 'și nu este de la în cu pe un o ce sunt eu tu dar',
  cs: 'a je to se na že v s ale jak už co já ty',
  sv: 'och är det att jag du inte en ett på med för som men',
}).map(([language, words]) => ({ language, words: new Set(words.split(' ')) }));

/** Scripts that tell the language, in the order in which they do. Calls compare letters by a wider table of their own. */
const SCRIPTS: readonly [script: RegExp, language: string | ((text: string) => string)][] = [
  [/[\uac00-\ud7af]/g, 'ko'],
  [/[\u4e00-\u9fff]/g, 'zh'],
  [/[\u0530-\u058f]/g, 'hy'],
  [/[\u10a0-\u10ff]/g, 'ka'],
  [/[\u0590-\u05ff]/g, 'he'],
  [/[\u0600-\u06ff]/g, (text) => (/[پچژگ]/.test(text) ? 'fa' : 'ar')],
  [/[\u0900-\u097f]/g, 'hi'],
  [/[\u0e00-\u0e7f]/g, 'th'],
  [/[\u0370-\u03ff]/g, 'el'],
  [/[\u0400-\u04ff]/g, (text) => (/[іїєґ]/i.test(text) ? 'uk' : /ў/i.test(text) ? 'be' : 'ru')],
];
const LEAST_SHARE = 0.3;

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

function byWords(words: readonly string[]): { language: string; hits: number } {
  let best = { language: '', hits: 0 };
  for (const { language, words: known } of LATIN_WORDS) {
    const hits = words.filter((word) => known.has(word)).length;
    if (hits > best.hits) best = { language, hits };
  }
  return best;
}

/** The language of a text as far as its letters and words tell; empty when it has no letters. */
export function guessLang(text: string): string {
  // Japanese is written with Chinese characters too.
  if (/[\u3040-\u30ff]/.test(text)) return 'ja';
  const letters = count(text, /\p{L}/gu) || 1;
  const script = SCRIPTS.find(([pattern]) => count(text, pattern) / letters > LEAST_SHARE);
  if (script) return typeof script[1] === 'string' ? script[1] : script[1](text);

  const words = text.toLowerCase().match(/\p{L}+/gu);
  if (!words) return '';
  const { language, hits } = byWords(words);
  // Letters that only some languages have decide a short line.
  if (/[ñ¿¡]/.test(text)) return 'es';
  if (/[äöüß]/iu.test(text) && (hits < 2 || language === 'en')) return 'de';
  if (/[çœèêàù]/iu.test(text) && hits < 2) return language === 'pt' ? 'pt' : 'fr';
  if (/[ãõ]/iu.test(text)) return 'pt';
  return language || 'en';
}
