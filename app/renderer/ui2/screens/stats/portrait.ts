import { html, nothing, type TemplateResult } from 'lit-html';
import type { CommunicationPortrait } from '../../../../shared/journal';
import { shares } from '../../../kit/shares';
import type { IconName } from '../../core/icons';
import type { U2 } from '../../u2';
import { cloud, headline, percent, TYPICAL } from './figures';

const CIRCLE = 2 * Math.PI * 19;
const NOTE_ICONS: readonly IconName[] = ['bolt', 'clock', 'globe', 'sparkle'];
const PHRASES_SHOWN = 3;
const EMOJI_SHOWN = 8;
/** An emoji in every twentieth word fills its ring. */
const MANY_EMOJI = 5;

/** How the person writes, as the service has measured it. */
export function createPortrait(u2: U2) {
  const { engine, fmtN, ic, tr } = u2;

  const gauge = (value: number | undefined, most: number, text: string, label: string) => html`
    <li>
      <svg class="gauge" viewBox="0 0 46 46" aria-hidden="true">
        <circle cx="23" cy="23" r="19" />
        <circle class="arc ${value ? '' : 'is-none'}" cx="23" cy="23" r="19" stroke-dasharray="${Math.min(1, (value || 0) / most) * CIRCLE} ${CIRCLE}" />
      </svg>
      <span><b class="num">${text}</b><span>${label}</span></span>
    </li>`;

  const oneDigit = (value = 0) => Math.round(value * 10) / 10;

  const toneName = (tone: string) => engine.labels.optionLabel('tone', { value: tone, label: '' }).toLowerCase();

  function hero(portrait: CommunicationPortrait) {
    const { avg_sentence_words: words, question_share: questions, emoji_per_100_words: emoji } = portrait;
    const [tone, share] = shares(portrait.tone_mix)[0] ?? [];
    return html`
      <section class="card portrait">
        <div>
          <p class="cap">${tr('Портрет речи · видно только вам')}</p>
          <h2>${tr(headline(words))}</h2>
          <p class="dim">${tr('Посчитано по %1 словам ваших диктовок. Обновляется раз в день.', portrait.words_total ?? 0)}</p>
        </div>
        <ul>
          ${gauge(words, TYPICAL, fmtN(oneDigit(words)), tr('слов в предложении · обычно %2', oneDigit(words), TYPICAL))}
          ${gauge(questions, 100, percent(questions), tr('вопросы'))}
          ${gauge(emoji, MANY_EMOJI, fmtN(oneDigit(emoji)), tr('эмодзи на 100 слов'))}
          ${gauge(share, 100, percent(share), tone ? tr('главный тон — %1', toneName(tone)) : tr('главный тон'))}
        </ul>
      </section>`;
  }

  const young = (portrait: CommunicationPortrait) => html`
    <section class="card portrait is-young">
      <div>
        <p class="cap">${tr('Портрет речи · видно только вам')}</p>
        <h2>${tr('Портрет появится после ещё нескольких диктовок')}</h2>
        <p class="dim">${tr('Сейчас посчитано по %1 словам.', portrait.words_total ?? 0)}</p>
      </div>
    </section>`;

  function wordsCard({ top_words: top }: CommunicationPortrait) {
    const frequent = engine.records.insights.frequentWords.value() ?? [];
    const words = cloud(top?.length ? top : frequent.map((word) => ({ word, count: 0 })));
    return html`
      <section class="card">
        <p class="cap">${tr('Ваши слова')}</p>
        <p class="cloud">
          ${words.map(
            ({ word, count, weight }) => html`
              <span .style=${`font-size: ${(13 + 17 * weight).toFixed(1)}px; opacity: ${(0.55 + 0.45 * weight).toFixed(2)}`}>${word}${
                count > 0 ? html`<small class="num">×${fmtN(count)}</small>` : nothing
              }</span>`,
          )}
          ${words.length === 0 ? tr('Появятся по мере диктовок') : nothing}
        </p>
      </section>`;
  }

  function phrasesCard({ top_phrases, top_emoji }: CommunicationPortrait) {
    const phrases = (top_phrases ?? []).map(({ phrase }) => phrase).filter(Boolean);
    return phrases.length > 0
      ? html`
        <section class="card">
          <p class="cap">${tr('Ваши фразы')}</p>
          <ul class="phrases">${phrases.slice(0, PHRASES_SHOWN).map((phrase) => html`<li dir="auto">${tr('«%1»', phrase)}</li>`)}</ul>
        </section>`
      : html`
        <section class="card">
          <p class="cap">${tr('Эмодзи')}</p>
          <p class="phrases">${top_emoji?.slice(0, EMOJI_SHOWN).join(' ') || tr('Почти не ставите')}</p>
        </section>`;
  }

  const notesCard = (notes: readonly string[]) => html`
    <section class="card shows">
      <p class="cap">${tr('Что видно')}</p>
      <ul>${notes.slice(0, NOTE_ICONS.length).map((note, at) => html`<li>${ic(NOTE_ICONS[at] ?? 'bolt')}<span>${note}</span></li>`)}</ul>
    </section>`;

  return (portrait: CommunicationPortrait): TemplateResult => {
    if (!portrait.ready) return html`<div class="stats">${young(portrait)}</div>`;
    return html`
      <div class="stats">
        ${hero(portrait)}
        <div class="uneven">${wordsCard(portrait)}${phrasesCard(portrait)}</div>
        ${portrait.notes?.length ? notesCard(portrait.notes) : nothing}
      </div>`;
  };
}
