/*
 * Draws a placeholder page for a screen, with its title, a line on its purpose and a button back
 * home, and tells whether a place still holds nothing more than that.
 */
import { html } from 'lit-html';
import type { TextKey } from '../../../texts';
import type { Screen } from '../core/routing';
import type { U2 } from '../u2';

/** What a screen is for: a phrase, or the names of what it holds. */
const LINES: Record<Exclude<Screen, 'home'>, string | readonly TextKey[]> = {
  journal: 'Здесь будет всё, что вы продиктуете.',
  words: 'Что Murvo пишет всегда правильно, чего не пишет никогда, кому вы пишете и кто вы, когда пишете.',
  voice: ['ptSubtitle'],
  stats: 'Посчитано по вашим диктовкам.',
  notes: ['ntSubtitle'],
  calls: 'Перевод любого звонка и видео — субтитрами и голосом. Слушает и переводит этот компьютер, без интернета.',
  settings: ['setHotkey', 'setMic', 'setSounds', 'setAutostart', 'setPrivate'],
  support: 'Чат с нашей командой',
  voicemsg: 'Текст уходит голосовым сообщением — звучит как вы, даже на другом языке.',
};

/** Keeps the place of a screen that draws nothing yet. */
export function vacantScreen(u2: U2, name: keyof typeof LINES, title: string) {
  const line = LINES[name];
  // A string is itself the phrase to translate, while an array holds text keys looked up one by
  // one: `settings` becomes five names joined by dots.
  const text = typeof line === 'string' ? u2.tr(line) : line.map(u2.engine.language.text).join(' · ');
  return html`
    <div class="page is-vacant">
      <header class="head"><h1>${title}</h1></header>
      <div class="empty">
        <p>${text}</p>
        <button class="btn" @click=${() => u2.show('home')}>${u2.ic('left', 'sm')}${u2.tr('Главная')}</button>
      </div>
    </div>`;
}

/**
 * Text and comment nodes count as content too. `:scope >` looks at direct children only, so a
 * match deeper inside does not make the place vacant.
 */
export const isVacant = (place: Element) =>
  !place.hasChildNodes() || place.querySelector(':scope > .is-vacant') !== null;
