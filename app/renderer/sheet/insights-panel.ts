import { html } from 'lit-html';
import type { Insights } from '../../shared/journal';
import type { TextKey } from '../../texts';
import { fillText } from '../kit/i18n';
import { shares } from '../kit/shares';
import { createActivityChart } from './activity-chart';
import { createPortraitBlock } from './portrait-block';
import { type Sheet, when } from './sheet';

interface Figure {
  value: string | null;
  label: TextKey;
  isLit?: boolean;
}

/** What the service has counted of the person's dictations. */
export function createInsightsPanel(sheet: Sheet) {
  const { engine, text, redraw } = sheet;
  const { insights, portrait, style } = engine.records.insights;
  const chart = createActivityChart(sheet);
  const portraitView = createPortraitBlock(sheet);

  const language = () => engine.language.uiLang();
  const write = (value: number | undefined, unit = '') =>
    Number.isFinite(value) ? `${Number(value).toLocaleString(language())}${unit}` : null;

  function timeSaved(minutes: number | undefined): string | null {
    if (minutes === undefined || !Number.isFinite(minutes)) return null;
    return minutes < 60 ? `${minutes}m` : write(Math.round(minutes / 6) / 10, 'h');
  }

  function languageName(code: string): string {
    try {
      return new Intl.DisplayNames([language()], { type: 'language' }).of(code) ?? code.toUpperCase();
    } catch {
      return code.toUpperCase();
    }
  }

  const figures = (all: readonly Figure[]) => html`
    <div class="line-of figures">${all
      .filter(({ value }) => value !== null)
      .map(
        ({ value, label, isLit }) => html`
          <div class=${isLit ? 'is-lit' : ''}><b class="num">${value}</b><span>${text(label)}</span></div>`,
      )}</div>`;

  const tiles = (record: Insights) =>
    figures([
      { value: write(record.words_this_month), label: 'insWords' },
      { value: String(shares(record.lang_mix).length || '') || null, label: 'insLanguages' },
      { value: write(record.streak_days, 'd'), label: 'insStreak', isLit: true },
      { value: timeSaved(record.time_saved_minutes), label: 'insTimeSaved' },
    ]);

  function records(record: Insights) {
    const { dictations_total, avg_words, best_day_words, translated_percent, edits_count } = record;
    const counts = [dictations_total, avg_words, best_day_words, translated_percent, edits_count];
    // Five zeros are a new account, not records.
    return when(
      counts.some((count) => (count ?? 0) > 0),
      () => html`
        <section class="card">
          <h2 class="cap">${text('insRecordsTitle')}</h2>
          ${figures([
            { value: write(dictations_total), label: 'insRecDictations' },
            { value: write(avg_words), label: 'insRecAvgWords' },
            { value: write(best_day_words), label: 'insRecBestDay', isLit: true },
            { value: write(translated_percent, '%'), label: 'insRecTranslated' },
            { value: write(edits_count), label: 'insRecEdits' },
          ])}
        </section>`,
    );
  }

  function languages({ lang_mix }: Insights) {
    const spoken = shares(lang_mix);
    const all = spoken.reduce((sum, [, amount]) => sum + amount, 0);
    return when(
      all > 0,
      () => html`
        <section class="card">
          <h2 class="cap">${text('insLanguages')}</h2>
          ${spoken.map(([code, amount]) => {
            const share = Math.round((amount / all) * 100);
            return html`
              <div class="line-of">
                <span class="grow">${languageName(code)}</span><progress class="prog" max="100" value=${share} aria-hidden="true"></progress><b class="num">${share}%</b>
              </div>`;
          })}
        </section>`,
    );
  }

  const dictionaryLine = () => {
    const terms = style.value()?.facts?.dictionary_terms;
    return when(
      Number.isFinite(terms),
      () => html`
        <section class="card">
          <h2 class="cap">${text('insDictBrief')}</h2><p>${fillText(text('insDictBriefBody'), terms ?? 0)}</p>
        </section>`,
    );
  };

  engine.panels.whenEntering((panel) => {
    if (panel === 'stats') for (const { load } of [insights, portrait, style]) load();
  });
  for (const { onChange } of [insights, portrait, style]) onChange(redraw);

  return () => {
    const record = insights.value();
    return html`
      <h1>${text('insightsTitle')}</h1>
      ${when(insights.hasFailed(), () => html`<p class="dim" role="status">${text('insLoadError')}</p>`)}
      <div class="insights">
        ${when(record, () => html`${tiles(record ?? {})}${chart(record?.daily ?? undefined)}${records(record ?? {})}${languages(record ?? {})}`)}
        ${dictionaryLine()} ${portraitView()}
      </div>`;
  };
}
