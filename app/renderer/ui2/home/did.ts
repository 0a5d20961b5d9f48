import type { ResultRecord } from '../../engine/home';
import { countWords } from '../../kit/count-words';
import type { IconName } from '../core/icons';

export interface Deed {
  icon: IconName;
  phrase: string;
  values: (string | number)[];
}

const FILLERS = /(?<=^|[\s,.])(?:ну|эм+|э+|типа|короче|как бы|значит|um+|uh+|like|you know)(?=$|[\s,.!?])/giu;
const DEEDS_SHOWN = 3;
const LEAST_SECONDS = 3;
const SECONDS_A_WORD = 1.1;

/** Those that were said and are not written any more. */
function fillersRemoved(raw: string, styled: string): number {
  const written = (styled.match(FILLERS) ?? []).map((word) => word.toLowerCase());
  return (raw.match(FILLERS) ?? []).filter((word) => {
    const at = written.indexOf(word.toLowerCase());
    if (at >= 0) written.splice(at, 1);
    return at < 0;
  }).length;
}

function translation(from: string, to: string, isChosen: boolean): Deed[] {
  if (!to || to === from) return [];
  if (from && from !== 'AUTO') return [{ icon: 'globe', phrase: 'Перевёл %1 → %2', values: [from, to] }];
  return isChosen ? [{ icon: 'globe', phrase: 'Перевёл на %1', values: [to] }] : [];
}

/** What the writer changed, the most telling first. */
export function deedsOf(record: Pick<ResultRecord, 'raw' | 'styled' | 'from' | 'to'>, isTranslated: boolean): Deed[] {
  const { raw, styled } = record;
  const fillers = fillersRemoved(raw, styled);
  const deeds: Deed[] = [];
  if (fillers > 0) deeds.push({ icon: 'bolt', phrase: 'Убрал слов-паразитов: %1', values: [fillers] });
  if (/\d/.test(styled) && !/\d/.test(raw)) deeds.push({ icon: 'pen', phrase: 'Числа — цифрами', values: [] });
  deeds.push(...translation(record.from.toUpperCase(), record.to.toUpperCase(), isTranslated));
  if (raw && raw === raw.toLowerCase() && /[.!?,]/.test(styled)) {
    deeds.push({ icon: 'check', phrase: 'Знаки и заглавные', values: [] });
  }
  if (deeds.length === 0) deeds.push({ icon: 'check', phrase: 'Текст чистый — правок почти нет', values: [] });
  return deeds.slice(0, DEEDS_SHOWN);
}

/** What typing the same text would have taken longer. */
export function secondsSaved(text: string): number {
  return Math.max(LEAST_SECONDS, Math.round(countWords(text) * SECONDS_A_WORD));
}
