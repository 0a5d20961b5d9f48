import { html, nothing, svg } from 'lit-html';
import type { IconName } from '../core/icons';
import type { U2 } from '../u2';
import type { createPickers, PickerKey } from './pickers';

const CIRCLE = 182.2;
const USUAL_GOAL = 5;

/** The tools at the home's edge: three choices, the words and the voice. */
export function createRail(u2: U2, pickers: Pick<ReturnType<typeof createPickers>, 'press' | 'isOpen'>) {
  const { engine, ic, tr } = u2;
  const { dictionary } = engine.records;

  const fly = (title: string, value: string) => html`<span class="fly"><small>${tr(title)}</small>${value}</span>`;

  /** The eyes see the value only under the pointer; the ears always hear it. */
  const nameOf = (title: string, value: string) => `${tr(title)}: ${value}`;

  const choice = (key: PickerKey, icon: IconName, title: string) => {
    const isSet = key !== 'model' && u2.dimSet(key);
    const value = key === 'model' ? u2.famName() : u2.dimLabel(key);
    return html`
      <button class="tool ${isSet ? 'is-set' : ''} ${pickers.isOpen(key) ? 'is-open' : ''}" aria-label=${nameOf(title, value)}
        aria-haspopup="menu" aria-expanded=${pickers.isOpen(key)} @click=${pickers.press(key)}>
        ${ic(icon)}${fly(title, value)}
      </button>`;
  };

  function ring() {
    const { today, goal } = u2.daily() ?? { today: 0, goal: USUAL_GOAL };
    const arc = goal > 0 ? (today / goal) * CIRCLE : 0;
    const answered = tr('%2 из %1 вопросов', goal, today);
    return html`
      <button class="tool ring" aria-label=${nameOf('Голос', answered)} @click=${() => u2.show('voice')}>
        <svg viewBox="0 0 64 64" aria-hidden="true">
          <circle cx="32" cy="32" r="29" />
          ${arc > 0 ? svg`<circle class="arc" cx="32" cy="32" r="29" stroke-dasharray="${arc.toFixed(1)} ${CIRCLE}" />` : nothing}
        </svg>
        ${ic('person')}${fly('Голос', answered)}
      </button>`;
  }

  return {
    view: () => html`
      <div class="rail">
        ${choice('tone', 'tone', 'Тон')}
        ${choice('role', 'role', 'Роль')}
        ${choice('model', 'chip', 'Модель')}
        <button class="tool" aria-label=${tr('Словарь')} @click=${() => u2.show('words')}>
          ${ic('book')}${fly('Словарь', dictionary.isKnown() ? tr('%1 слов', dictionary.dictionaryTerms().length) : '—')}
        </button>
        ${ring()}
      </div>`,
  };
}
