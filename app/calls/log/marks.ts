import type { CallMark } from '../../shared/calls';

type Kind = Exclude<CallMark, 'ai'>;

const START = String.raw`(?<![\p{L}\p{N}])`;
const END = String.raw`(?![\p{L}\p{N}])`;

/** "…": any letters may follow. */
const oneOf = (list: string) =>
  `(?:${list
    .split(', ')
    .map((item) => item.replaceAll('.', String.raw`\.`).replace('…', String.raw`\p{L}*`))
    .join('|')})`;
const begins = (list: string) => START + oneOf(list);
const word = (list: string) => begins(list) + END;
const pattern = (...parts: string[]) => new RegExp(parts.join('|'), 'iu');

const CURRENCY_SIGN = '[$€£₽¥₴₸֏]';
const EN_DAYS = 'monday, tuesday, wednesday, thursday, friday, saturday, sunday';

/** In the order in which they are told. A translator writes a spoken sum in figures, so both texts are looked at. */
const MARKS: Readonly<Record<Kind, RegExp>> = {
  money: pattern(
    String.raw`${CURRENCY_SIGN}\s?\d|\d\s?${CURRENCY_SIGN}`,
    String.raw`\d[\d\s.,]*${oneOf('k, тыс., тыс, тысяч…, млн, миллион…, million, thousand, bucks')}?\s?` +
      oneOf(
        'dollar, euro, pound, rouble, ruble, yuan, yen, dram, доллар, евро, рубл, юан, иен, драм, фунт, usd, eur, rub, cny',
      ),
    String.raw`${begins('usd, eur, rub, cny, gbp')}\s?\d`,
  ),
  time: pattern(
    String.raw`${START}\d{1,2}[:.]\d{2}${END}`,
    String.raw`${begins('in, через')}\s+(?:\d|${oneOf(
      'one, two, five, ten, fifteen, twenty, thirty, a few, пару, пять, десять, пятнадцать, двадцать, тридцать, полчаса, час',
    )}|an?\s+${oneOf('min, hour, day, week, month, year')})`,
    String.raw`${START}\d{1,2}\s?(?:[ap]m${END}|[ap]\.m\.)`,
    String.raw`${begins('at, в, к, до')}\s{0,2}\d{1,2}\s?${oneOf("o'clock, час…, утра, вечера, дня, ночи")}${END}`,
    String.raw`\d\s?[点時시]`,
  ),
  date: pattern(
    String.raw`${START}\d{1,2}[./-]\d{1,2}(?:[./-]\d{2,4})?${END}`,
    word('january, february, march, april, may, june, july, august, september, october, november, december'),
    word('января, февраля, марта, апреля, мая, июня, июля, августа, сентября, октября, ноября, декабря'),
    word('январ…, феврал…, сентябр…, октябр…, ноябр…, декабр…'),
    word(EN_DAYS),
    word('понедельник…, вторник…, сред[ауеы], четверг…, пятниц…, суббот…, воскресень…'),
    word('tomorrow, tonight, next week, next month'),
    word('завтра, послезавтра, сегодня вечером, на следующей неделе, в следующем месяце'),
    String.raw`明天|后天|下周|星期|周[一二三四五六日]|月\d+日|내일|다음 주`,
  ),
  deadline: pattern(
    String.raw`${begins('by, until, before, no later than, deadline, due')}\s+` +
      String.raw`(?:\d|${oneOf(`${EN_DAYS}, tomorrow, tonight, the end, end of`)})`,
    String.raw`${begins('до, не позже, к')}\s+` +
      String.raw`(?:\d|${oneOf('понедельник, вторник, сред, четверг, пятниц, суббот, воскресень, завтра, конца, утра, вечера')})`,
    word('дедлайн, срок…, deadline'),
    '之前|以前|截止|까지',
  ),
  request: pattern(
    word("please, could you, can you, would you, don't forget, do not forget, make sure, remember to, you need to"),
    word("you have to, we need to, we must, let's, send me, call me, transfer, check, buy, add, upload, call back"),
    word('пожалуйста, не забудь…, можешь, можете, сможешь, сможете, надо, нужно, необходимо, пришли…, скинь…'),
    word('отправь…, переведи…, перезвони…, позвони…, проверь…, перепроверь…, купи…, закинь…, добавь…, перезвоню'),
    String.raw`${START}должн\p{L}+`,
    `${START}давай(?:те)? ${oneOf('сделаем, встретимся, созвонимся, обсудим')}${END}`,
    '请|麻烦|记得|别忘了|一定要|需要|必须|주세요|해 주|잊지 마',
  ),
  contact: pattern(
    String.raw`[a-z0-9_.+-]+@[a-z0-9_-]+\.[a-z0-9_.]+`,
    String.raw`${START}(?:https?://|www\.)\S+`,
    String.raw`${START}[a-z0-9_-]+\.(?:com|ru|org|net|io|ai|am|de)${END}`,
    String.raw`\+\d[\d\s()-]{7,}\d`,
    String.raw`${START}\d{3}[\s-]\d{2,3}[\s-]\d{2}[\s-]?\d{2}${END}`,
  ),
  number: pattern(
    String.raw`${START}\d+(?:[.,]\d+)?\s?` +
      oneOf('%, percent, процент, kg, кг, km, км, шт, pieces, units, единиц, штук'),
  ),
};

/** A meeting, or a call to come: with a day it is a date to keep. */
const PLAN = pattern(
  begins("встрет, встреч, созвон, увидимся, приеду, приду, заеду, позвоню, meet, see you, call you, I'll be, we'll"),
  begins('catch up'),
  '见面|开会|会议|만나|회의',
);

const ALONE: readonly Kind[] = ['money', 'time', 'contact', 'deadline'];
/** A whole request, not a lone "please". */
const LEAST_REQUEST = 24;

/** Why a line is worth writing down: by what was said, and by its translation. Empty: it is not. */
export function marksOf(...texts: (string | undefined)[]): CallMark[] {
  const text = texts.filter(Boolean).join('\n');
  const found = (Object.keys(MARKS) as Kind[]).filter((kind) => MARKS[kind].test(text));
  const has = (kind: Kind) => found.includes(kind);
  const matters =
    ALONE.some(has) ||
    (has('request') && (has('date') || has('number') || text.length >= LEAST_REQUEST)) ||
    (has('date') && PLAN.test(text));
  return matters ? found : [];
}
