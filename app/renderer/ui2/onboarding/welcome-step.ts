/*
 * Builds the opening page of the first launch: a greeting, three numbered cards on how dictating
 * works, and a list of what happens to the data. The texts stand in constants in Russian and pass
 * through tr when the page is drawn, so the constants themselves stay untranslated. It has no
 * state and no isOpen, so "Next" is open from the start.
 */
import { html, svg } from 'lit-html';
import type { IconName } from '../core/icons';
import type { U2 } from '../u2';
import type { Step } from './step';

/**
 * Made with svg, not html, because these shapes are put inside an svg element and would not be
 * drawn if parsed as HTML elements.
 */
const KEY = svg`<rect x="26" y="6" width="68" height="31" rx="9" /><path d="M26 29v8a9 9 0 0 0 9 9h50a9 9 0 0 0 9-9v-8M50 20v4h20v-4" />`;
const TEXT = svg`<path d="M14 15h78M14 28h92M14 41h42" /><path class="caret" d="M66 34.5v13" />`;

/**
 * A null picture makes the card use the page's #ribbon symbol instead, so that id has to exist in
 * the document.
 */
const WAY = [
  { picture: KEY, title: 'Нажмите кнопку', line: 'В почте, в чате, в редакторе — в любом окне' },
  { picture: null, title: 'Скажите вслух', line: 'Так, как говорите обычно — с оговорками' },
  { picture: TEXT, title: 'Текст уже на месте', line: 'Чистый и готовый — там, где был курсор' },
];

const PROMISES: { icon: IconName; title: string; line: string }[] = [
  { icon: 'upload', title: 'Звук — на наш сервер', line: 'Только для распознавания, мы его не храним' },
  {
    icon: 'notes',
    title: 'Текст сохраняется',
    line: 'Для истории и обучения стилю; отключается в настройках',
  },
  { icon: 'shield', title: 'Всё под контролем', line: 'Экспорт и удаление данных — в любой момент' },
];

/** How dictating works, and what happens to what is said. */
export function createWelcomeStep({ acctInfo, tr, ic }: U2): Step {
  function greeting() {
    const { name } = acctInfo();
    // Only the first word is used: 'Ada Lovelace' gives 'Ada'. An empty name, or one that begins
    // with a space, gives '' and so the plain greeting.
    const [first] = name.split(/\s/);
    // The guest's name is compared in its translated form, so it has to come from the same phrase
    // as here.
    return first && name !== tr('Гость') ? html`${tr('Здравствуйте,')} <em>${first}</em>` : tr('Здравствуйте!');
  }

  return {
    name: 'Старт',
    view: () => html`
      <p class="cap">${tr('Добро пожаловать')}</p>
      <h1 tabindex="-1">${greeting()}</h1>
      <p class="lead">${tr('Murvo превращает вашу речь в чистый текст и вставляет его туда, где стоит курсор.')}</p>
      <ol class="ob-way">
        ${WAY.map(
          ({ picture, title, line }, index) => html`
            <li class="card">
              <span class="cap">0${index + 1}</span>
              ${
                picture
                  ? html`<svg class="drawn" viewBox="0 0 120 54" aria-hidden="true">${picture}</svg>`
                  : html`<svg aria-hidden="true"><use href="#ribbon" /></svg>`
              }
              <b class="tt">${tr(title)}</b><span class="ss">${tr(line)}</span>
            </li>`,
        )}
      </ol>
      <p class="cap">${tr('Честно о данных')}</p>
      <ul class="card ob-promises">
        ${PROMISES.map(
          ({ icon, title, line }) => html`
            <li class="row">${ic(icon)}<span class="grow"><b class="tt">${tr(title)}</b><span class="ss">${tr(line)}</span></span></li>`,
        )}
      </ul>`,
  };
}
