import { html, nothing, type TemplateResult } from 'lit-html';
import type { Activity, Insights } from '../../../../shared/journal';
import { MURVO_SPEAK } from '../../../../shared/languages';
import { shares } from '../../../kit/shares';
import { walkList } from '../../../kit/walk';
import type { IconName } from '../../core/icons';
import type { U2 } from '../../u2';
import type { FrequentPhrase, PeriodCounts } from './counts';
import { appShares, percent, saved, typingTime } from './figures';
import { periodView } from './period';

type Unit = Activity['unit'];

const UNITS: readonly { unit: Unit; label: string; during: string }[] = [
  { unit: 'day', label: 'День', during: 'за день' },
  { unit: 'week', label: 'Неделя', during: 'за неделю' },
  { unit: 'month', label: 'Месяц', during: 'за месяц' },
];
const MANY_LANGUAGES = 5;
const WORDS_SHOWN = 4;
const LEAST_BAR = 3;

interface Deed {
  icon: IconName;
  value: string | number | undefined;
  label: string;
  meaning: string;
}

/** What was counted in the person's own texts of the period; null while that is not known. */
export interface Counted {
  unit: Unit;
  did: PeriodCounts;
  phrase: FrequentPhrase | null;
}

/** The figures: this month, one period of the calendar, and all time. */
export function createNumbers(u2: U2) {
  const { fmtN, ic, tr } = u2;
  const { dictionary, insights: records } = u2.engine.records;

  const figure = (value: string, label: string, classes = '') =>
    html`<div class=${classes}><b class="num">${value}</b><span>${label}</span></div>`;

  const monthView = (insights: Insights) => html`
    <section class="card figures is-lead">
      ${figure(fmtN(insights.words_this_month), tr('Слов за месяц'))}
      ${figure(String(shares(insights.lang_mix).length || '—'), tr('Языки'))}
      ${figure(saved(insights.time_saved_minutes, tr), tr('Сэкономлено на наборе'))}
      ${figure(Number.isFinite(insights.streak_days) ? tr('%1 дн', fmtN(insights.streak_days)) : '—', tr('Серия'))}
    </section>`;

  const arrow = (step: -1 | 1, icon: IconName, label: string) => html`
    <button class="round is-sm" aria-label=${label} ?disabled=${!records.canStep(step)} @click=${() => records.stepPeriod(step)}>${ic(icon, 'sm')}</button>`;

  function bar(value: number, label: string, largest: number) {
    const height = Math.max(LEAST_BAR, (value / largest) * 100);
    const told = tr('%1 диктовок', value);
    return html`
      <li data-tip=${told}>
        <svg role="img" aria-label=${told}><rect class=${value > 0 ? '' : 'is-none'} y="${100 - height}%" width="100%" height="${height}%" rx="4" /></svg>
        <span class="num">${label}</span>
      </li>`;
  }

  function chart(activity: Activity | null) {
    if (records.hasPeriodFailed()) {
      const again = () => void records.loadActivity();
      return u2.blank({ kind: 'lost', text: tr('Статистика не загрузилась — попробуйте позже.'), again });
    }
    const { bars, largest } = periodView(activity, u2);
    return html`
      <ul class="chart is-${activity?.unit}">${bars.map(({ value, label }) => bar(value, label, largest))}</ul>`;
  }

  function periodCard(activity: Activity | null) {
    const { dictations = 0, words = 0 } = activity ?? {};
    const figureOf = (value: string) => (activity ? value : '—');
    return html`
      <section class="card period">
        <header>
          <div class="seg">
            ${UNITS.map(
              ({ unit, label }) => html`
                <button class=${unit === records.unit() ? 'is-on' : ''} aria-pressed=${unit === records.unit()} data-unit=${unit}
                  @click=${() => records.setUnit(unit)}>${tr(label)}</button>`,
            )}
          </div>
          <span class="grow"></span>
          ${arrow(-1, 'left', tr('Раньше'))}
          <b class="when num" role="status">${periodView(activity, u2).title}</b>
          ${arrow(1, 'right', tr('Позже'))}
        </header>
        <div class="trio">
          ${figure(figureOf(fmtN(dictations)), tr('диктовок', dictations))}
          ${figure(figureOf(fmtN(words)), tr('слов', words))}
          ${figure(figureOf(typingTime(words, tr)), tr('сэкономлено'))}
        </div>
        ${chart(activity)}
      </section>`;
  }

  const during = ({ unit }: Counted) => tr(UNITS.find((one) => one.unit === unit)?.during ?? '');

  function phraseCard(counted: Counted | null) {
    if (!counted?.phrase) {
      const words = (records.frequentWords.value() ?? []).slice(0, WORDS_SHOWN).filter(Boolean);
      return html`
        <section class="card said-most">
          <p class="cap">${tr('Ваши частые слова')}</p><q>${words.join(' · ') || '—'}</q><p class="ss">${tr('По вашим диктовкам.')}</p>
        </section>`;
    }
    const { text, times, languages } = counted.phrase;
    return html`
      <section class="card said-most">
        <p class="cap">${tr('Ваша частая фраза %1', during(counted))}</p>
        <q dir="auto">${tr('«%1»', text.charAt(0).toUpperCase() + text.slice(1))}</q>
        <p class="ss">${tr('Сказано %1 раз', times)}${languages > 1 ? `, ${tr('на %1 языках', languages)}` : nothing}.</p>
      </section>`;
  }

  function languagesCard({ lang_mix }: Insights) {
    const spoken = shares(lang_mix);
    const nameOf = (code: string) => MURVO_SPEAK.find(([known]) => known === code)?.[2] || code.toUpperCase();
    return html`
      <section class="card">
        <p class="cap">${tr('Языки')}</p>
        <ul class="shares ${spoken.length > MANY_LANGUAGES ? 'is-many' : ''}">
          ${spoken.map(
            ([code, share]) => html`
              <li><span>${nameOf(code)}</span><b class="num">${Math.round(share)}%</b><progress class="prog" max="100" value=${share} aria-hidden="true"></progress></li>`,
          )}
          ${spoken.length === 0 ? html`<li>—</li>` : nothing}
        </ul>
      </section>`;
  }

  const recordsCard = (insights: Insights) => html`
    <section class="card records">
      <p class="cap">${tr('Рекорды')}</p>
      <div class="figures">
        ${figure(fmtN(insights.dictations_total), tr('Диктовки'))}
        ${figure(fmtN(insights.avg_words), tr('Слов в среднем'))}
        ${figure(fmtN(insights.best_day_words), tr('Лучший день, слов'), insights.best_day_words ? 'is-best' : '')}
        ${figure(percent(insights.translated_percent), tr('Переведено'))}
        ${figure(fmtN(insights.edits_count), tr('Правок выучено'))}
      </div>
    </section>`;

  function appsCard() {
    const apps = appShares(u2.histApps());
    return html`
      <section class="card">
        <p class="cap">${tr('Где вы диктуете')}</p>
        ${
          apps.length === 0
            ? html`<p class="nothing-yet">${tr('Появится после первых диктовок в другие программы.')}</p>`
            : html`<ul class="apps">${apps.map(({ id, name, share, bar: width }) => {
                const app = u2.appOf(id);
                return html`
                  <li>
                    ${u2.appAva(app, 'is-round')}<span class="cut">${name}</span>
                    <svg class="meter" aria-hidden="true"><rect width="${width}%" height="100%" rx="1.5" fill=${app.c} /></svg>
                    <b class="num">${share}%</b>
                  </li>`;
              })}</ul>`
        }
      </section>`;
  }

  const deed = (icon: IconName, value: Deed['value'], label: string, meaning: string): Deed => ({
    icon,
    value,
    label,
    meaning,
  });

  const periodDeeds = ({ fillers, digits, translated, dict, slips, banned }: PeriodCounts) => [
    deed('bolt', fillers, 'убрал «эм», «ну», «типа»', 'Слова-паразиты уходят, смысл остаётся'),
    deed('pen', digits, 'чисел — цифрами', '«в три часа» → «в 15:00», «пятьсот» → «500»'),
    deed('globe', translated, 'перевёл', 'Сказали на одном языке — ушло на другом'),
    deed('book', dict, 'слов из словаря', 'Имена и термины — всегда правильно'),
    deed('undo', slips, 'оговорки исправил', '«в шесть, нет, в семь» → «в 7»'),
    deed('shield', banned, 'раз заменил запретное', 'Слова из «Никогда не писать» — не прошли'),
  ];

  const allTimeDeeds = (insights: Insights) => [
    deed('mic', insights.dictations_total, 'диктовок — без набора', 'Каждая — текст без единого нажатия'),
    deed('globe', percent(insights.translated_percent), 'переведено', 'Сказали на одном языке — ушло на другом'),
    deed(
      'book',
      dictionary.isKnown() ? dictionary.dictionaryTerms().length : '—',
      'слов в словаре',
      'Имена и термины — всегда правильно',
    ),
    deed('sparkle', insights.edits_count, 'правок выучено', 'Ваши исправления — Murvo пишет так'),
    deed('star', insights.streak_days, 'дней подряд', 'Серия без пропусков'),
    deed('clock', saved(insights.time_saved_minutes, tr), 'сэкономлено', 'Против печати пальцами'),
  ];

  const deedsCard = (insights: Insights, counted: Counted | null) => html`
    <section class="card done">
      <header>
        <p class="cap">${counted ? tr('Что Murvo сделал %1', during(counted)) : tr('Что Murvo сделал')}</p>
        <span class="count">${tr('наведите — что это')}</span>
      </header>
      <ul @keydown=${(event: KeyboardEvent) => walkList(event, { row: 'li', isFlowing: true })}>
        ${(counted ? periodDeeds(counted.did) : allTimeDeeds(insights)).map(
          ({ icon, value, label, meaning }, at) => html`
            <li tabindex=${at === 0 ? 0 : -1}>${ic(icon)}<b class="num">${typeof value === 'string' ? value : fmtN(value)}</b><span>${tr(label, value)}</span><em>${tr(meaning)}</em></li>`,
        )}
      </ul>
    </section>`;

  return (insights: Insights, counted: Counted | null): TemplateResult => {
    const activity = records.shownActivity();
    return html`
      <div class="stats">
        ${monthView(insights)}
        <div class="uneven">
          ${periodCard(activity)}
          <div class="pile">${phraseCard(counted)}${languagesCard(insights)}</div>
        </div>
        ${recordsCard(insights)}
        <div class="uneven is-turned">${appsCard()}${deedsCard(insights, counted)}</div>
      </div>`;
  };
}
