import { html, nothing } from 'lit-html';
import type { CommunicationPortrait } from '../../shared/journal';
import type { TextKey } from '../../texts';
import { shares } from '../kit/shares';
import { type Sheet, type View, when } from './sheet';

const EMOJI_SHOWN = 8;

/** How the person really writes, measured by the service. */
export function createPortraitBlock({ engine, text }: Sheet) {
  const { portrait: record } = engine.records.insights;
  const write = (value: number) => value.toLocaleString(engine.language.uiLang(), { maximumFractionDigits: 1 });

  function figures(portrait: CommunicationPortrait) {
    const known: readonly (readonly [value: number | undefined, label: TextKey, unit?: string])[] = [
      [portrait.avg_sentence_words, 'ptStatAvgWords'],
      [portrait.question_share, 'ptStatQuestions', '%'],
      [portrait.emoji_per_100_words, 'ptStatEmoji'],
      [portrait.words_total, 'ptStatCounted'],
    ];
    return html`
      <div class="line-of figures">${known.map(([value, label, unit = '']) =>
        Number.isFinite(value)
          ? html`<div><b class="num">${write(Number(value))}${unit}</b><span>${text(label)}</span></div>`
          : nothing,
      )}</div>`;
  }

  function tones(mix: CommunicationPortrait['tone_mix']) {
    const found = shares(mix).map(([tone, share]) => ({
      share,
      name: `${engine.labels.optionLabel('tone', { value: tone, label: '' })} ${share}%`,
    }));
    return when(
      found.length > 0,
      () => html`
        <p class="cap">${text('toneLabel')}</p>
        <div class="tone-bar">${found.map(({ name, share }) => html`<i title=${name} .style=${`width: ${share}%`}></i>`)}</div>
        <p class="ss">${found.map(({ name }) => name).join(' · ')}</p>`,
    );
  }

  const chips = (title: TextKey, pairs: readonly (readonly [word: string, count: number])[]) =>
    when(
      pairs.length > 0,
      () => html`
        <p class="cap">${text(title)}</p>
        <div class="chips">${pairs.map(
          ([word, count]) => html`
            <span class="chip">${text('ptChipCount')
              .replace('%2$d', String(count))
              .replace('%1$s', () => word)}</span>`,
        )}</div>`,
    );

  function measured(portrait: CommunicationPortrait): View {
    const notes = portrait.notes ?? [];
    const emoji = portrait.top_emoji ?? [];
    if (!portrait.ready) {
      return html`<p><b>${text('ptNotReadyTitle')}</b></p><p class="dim">${text('ptNotReadyBody')}</p>`;
    }
    return html`
      ${figures(portrait)} ${tones(portrait.tone_mix)}
      ${when(emoji.length > 0, () => html`<p class="tt">${emoji.slice(0, EMOJI_SHOWN).join(' ')}</p>`)}
      ${when(
        notes.length > 0,
        () =>
          html`<p class="cap">${text('ptNotes')}</p><ul class="dim">${notes.map((note) => html`<li>${note}</li>`)}</ul>`,
      )}
      ${chips(
        'ptWords',
        (portrait.top_words ?? []).map(({ word, count }) => [word, count] as const),
      )}
      ${chips(
        'ptPhrases',
        (portrait.top_phrases ?? []).map(({ phrase, count }) => [phrase, count] as const),
      )}
      <p class="ss">${text('ptFooter')}</p>`;
  }

  return () => {
    const portrait = record.value();
    if (!portrait && !record.hasFailed()) return nothing;
    return html`
      <section id="insights-portrait-block" class="card">
        <h2 class="cap">${text('ptTitle')}</h2>
        ${portrait ? html`<p class="dim">${text('ptSubtitle')}</p>${measured(portrait)}` : html`<p class="dim">${text('ptLoadError')}</p>`}
      </section>`;
  };
}
