import type { CallLine, CallRecord, CallSummary } from '../../../../shared/calls';
import { positionLabel } from './marks';

/** What the person reads first, and what stands under it: of the others the translation, of themselves what they said. */
export function mainTexts({ me, text, trans }: CallLine): [main: string, second: string] {
  if (!trans) return [text, ''];
  return me ? [text, trans] : [trans, text];
}

export const hasSummary = (summary: CallSummary | undefined): summary is CallSummary =>
  summary !== undefined && (summary.gist !== '' || summary.points.length > 0);

/** Of two equally near lines the earlier; -1 for none. */
export function nearestLine(lines: readonly CallLine[], at: number | null): number {
  if (at === null) return -1;
  const away = lines.map((line) => Math.abs(line.at - at));
  // No `Math.min(...away)`: a day of talk is more than a call takes.
  return away.indexOf(away.reduce((least, one) => Math.min(least, one), Number.POSITIVE_INFINITY));
}

/** A kept call as text. */
export function copyOfCall({ summary, lines }: Pick<CallRecord, 'summary' | 'lines'>, tr: (phrase: string) => string) {
  const lineOf = (line: CallLine) => {
    const [main, second] = mainTexts(line);
    const name = tr(line.me ? 'Вы' : 'Собеседник');
    return `${positionLabel(line.at)}  ${name}: ${main}\n${second ? `       ${second}\n` : ''}`;
  };
  const key = lines.filter(({ mark }) => mark?.length);
  const gist = hasSummary(summary)
    ? [
        `${tr('Итог')}:`,
        ...(summary.gist ? [summary.gist] : []),
        ...summary.points.map(({ text }) => `• ${text}`),
        '',
        '',
      ]
    : [];
  const important = key.length ? `${tr('Важное')}:\n${key.map(lineOf).join('')}\n${tr('Весь разговор')}:\n` : '';
  return `${gist.join('\n')}${important}${lines.map(lineOf).join('')}`.trimEnd();
}
