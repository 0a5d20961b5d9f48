/** Credits from the captions that a recogniser has learnt on, each with all that follows it. */
export const CREDITS: readonly RegExp[] = [
  /字幕(?:志愿者|由|制作|翻译|校对|组).*/su,
  /субтитр(?:ы|ов)?\s+(?:сделала?|создавала?|подготовила?|делала?|подогнал).*/isu,
  /редактор субтитров.*/isu,
  /\b(?:subtitles|captions?|transcription|transcribed|captioned) by\b.*/isu,
  /amara\.org.*/isu,
  /明镜与点点.*/su,
];

/** How videos end. */
export const SIGNOFFS: readonly RegExp[] = [
  /продолжение следует/giu,
  /спасибо за (?:просмотр|внимание и до новых встреч)/giu,
  /подпис(?:ывайтесь|ывайся|ись) на (?:наш |мой )?канал/giu,
  /ставьте лайки?/giu,
  /thanks?(?: you)?(?: so much)? for watching/giu,
  /please (?:like and )?subscribe/giu,
  /请不吝点赞|点赞订阅|订阅我们|订阅频道|感谢观看|感谢您的观看|谢谢观看|谢谢大家观看/gu,
  /ご視聴ありがとうございました|チャンネル登録/gu,
  /시청해 ?주셔서 감사합니다|구독과 좋아요/gu,
  // The recogniser's own prompt, said back over music.
  /以下是普通话的句子|使用简体中文/gu,
];

/** A line with so little beside its sign-off is no speech. */
const LEAST_LETTERS = 6;
const LEAST_SHARE = 0.3;

const countLetters = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

function isSignOff(text: string): boolean {
  const all = countLetters(text);
  const beside = countLetters(SIGNOFFS.reduce((left, phrase) => left.replace(phrase, ''), text));
  return beside < all && (beside < LEAST_LETTERS || beside < LEAST_SHARE * all);
}

const EAST_ASIAN = /[\u3040-\u30FF\u4E00-\u9FFF\uAC00-\uD7AF]/;
/** Stands where a comma belongs. */
const WIDE_LETTER = /(?<=[\u4E00-\u9FFF])[Ａ-Ｚａ-ｚ](?=[\u4E00-\u9FFF]|$)/g;
const LETTER_LOOP = /(\p{L})\1{3,}/gu;
const PHRASE_LOOP = /(.{3,24}?)(?:[\s,，、。!?！？.…]{0,4}\1){3,}/gsu;
const LONGEST_LOOP = 8;
const LEAST_COPIES = 4;

/** People do say "no, no, no, no": a single word stays. */
function collapseWords(text: string): string {
  const words = text.split(/\s+/).map((written) => ({
    written,
    plain: written.toLowerCase().replace(/[^\p{L}\p{N}]/gu, ''),
  }));
  /** How many words from there on are the same as `length` words earlier. */
  function repeated(from: number, length: number): number {
    let at = from;
    while (words[at]?.plain && words[at]?.plain === words[at - length]?.plain) at += 1;
    return at - from;
  }
  for (let length = 2; length <= LONGEST_LOOP; length++) {
    for (let at = 0; at + LEAST_COPIES * length <= words.length; at++) {
      const copies = Math.floor(repeated(at + length, length) / length);
      if (copies >= LEAST_COPIES - 1) words.splice(at + length, copies * length);
    }
  }
  return words.map(({ written }) => written).join(' ');
}

/**
 * A line of a call without what recognisers hear into music: credits and sign-offs of videos, and phrases in a loop.
 * Empty when nothing else is left. Misheard words stay.
 */
export function clean(heard: string): string {
  let text = heard.replace(/\s{2,}/g, ' ').trim();
  for (const credit of CREDITS) text = text.replace(credit, '').trim();
  if (isSignOff(text)) return '';
  // Letters first, or a run of one sign would pass for a phrase.
  text = text.replace(WIDE_LETTER, '，').replace(LETTER_LOOP, '$1');
  text = EAST_ASIAN.test(text) ? text.replace(PHRASE_LOOP, '$1') : collapseWords(text);
  text = text.replace(/\s+/g, ' ').trim();
  return countLetters(text) > 0 ? text : '';
}
