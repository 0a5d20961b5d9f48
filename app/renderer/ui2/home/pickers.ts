import { html, nothing } from 'lit-html';
import { type AUDIENCES, WRITTEN_TONES } from '../../../shared/choices';
import { walkMenu } from '../../kit/walk';
import type { U2 } from '../u2';
import type { Dim, DimOption } from './dims';
import { type Box, placeBeside, placeNear } from './pop-place';

export type PickerKey = Extract<Dim, 'who' | 'tone' | 'role' | 'model'>;

const TITLES: Record<PickerKey, string> = {
  who: 'Кому вы пишете',
  tone: 'Как звучит',
  role: 'Кто вы, когда пишете',
  model: 'Кто пишет текст',
};

/** How it is written to those that everybody has. */
export const WHO_HINT: Record<(typeof AUDIENCES)[number], string> = {
  none: 'Ваша обычная манера',
  boss: 'Уважительно, по делу, коротко',
  client: 'Вежливо, понятно, с заботой',
  colleague: 'По-рабочему, но просто',
  friend: 'Неформально, тепло, можно шутить',
  family: 'Тепло, заботливо, по-домашнему',
  partner: 'Лично, нежно, легко',
  official: 'Официально, точно, нейтрально',
};

const PICK_HINT: Partial<Record<PickerKey, Partial<Record<string, string>>>> = {
  tone: {
    none: 'Как вы говорите, только чисто',
    verbatim: 'Ваши слова — точки и запятые, и всё',
    formal: 'Деловое письмо',
    casual: 'Просто и тепло, как другу',
    warm: 'Мягко, с заботой',
    firm: 'Прямо и уверенно',
    concise: 'Только суть',
    my_voice: 'Как пишете именно вы',
  },
  who: WHO_HINT,
  role: { '': 'Пишет как есть, без ремесла' },
};

/** Where a new person or role is written down. */
const NEW: Partial<Record<PickerKey, { title: string; field: string }>> = {
  who: { title: 'Новый человек', field: 'person-name' },
  role: { title: 'Новая роль или профессия', field: 'role-name' },
};

const EDGE = 8;

export interface PickersPorts {
  home: HTMLElement;
  redraw(): void;
  /** A choice was made for the text that stands there; it holds when `taken` says so. */
  rewrite(taken?: Promise<boolean>): void;
  isResult(): boolean;
  openWords(field: string): void;
}

/** The short lists behind the cells, the tools and the chips: one at a time. */
export function createPickers(u2: U2, { home, redraw, rewrite, isResult, openWords }: PickersPorts) {
  const { ic, tr } = u2;
  let open: { key: PickerKey; anchor: HTMLElement } | null = null;

  const element = () => home.querySelector<HTMLElement>('.picker');

  function close() {
    open = null;
    redraw();
  }

  function pick(key: PickerKey, value: string) {
    u2.closePops();
    if (key === 'model') u2.pickFamily(value);
    else u2.pickDim(key, value);
    if (isResult()) rewrite(key === 'model' ? u2.engine.pickers.modelTaken() : undefined);
  }

  const row = (key: PickerKey, { value, label }: DimOption) => {
    const isOn = u2.dimVal(key) === value;
    const hint = PICK_HINT[key]?.[value];
    return html`
      <button class="opt ${isOn ? 'is-on' : ''}" role="menuitemradio" aria-checked=${isOn} data-value=${value}
        @click=${() => pick(key, value)}>
        <span class="grow">${label}${hint ? html`<small class="ss">${tr(hint)}</small>` : nothing}</span>
        ${ic('check', 'sm tick')}
      </button>`;
  };

  function rows(key: PickerKey) {
    const all = u2.dimOptions(key);
    const fitting =
      key === 'tone' && isResult() ? all.filter(({ value }) => WRITTEN_TONES.some((tone) => tone === value)) : all;
    const more = NEW[key];
    return html`
      ${fitting.map((option) => row(key, option))}
      ${more ? html`<hr /><button class="opt" role="menuitem" @click=${() => openWords(more.field)}>${ic('plus', 'sm')}${tr(more.title)}</button>` : nothing}`;
  }

  const models = () => html`
    <div class="fams" ?inert=${u2.earWant()}>${u2.famGridItems((id) => pick('model', id))}</div>
    ${u2.earWant() ? html`<p class="note">${ic('bolt', 'sm')}${tr('Пока слушает этот компьютер, текст пишет Auto — лучшая модель для языка')}</p>` : nothing}
    <hr />
    <button class="opt" role="menuitem" @click=${u2.openModels}>${tr('Все модели')}<span class="grow"></span>${ic('right', 'sm')}</button>`;

  function view() {
    if (!open) return nothing;
    const { key } = open;
    return html`
      <div class="menu picker ${key === 'model' ? 'is-models' : ''}" role="menu" aria-label=${tr(TITLES[key])} @keydown=${walkMenu}>
        <p class="cap">${tr(TITLES[key])}</p>
        ${key === 'model' ? models() : rows(key)}
      </div>`;
  }

  /** After each drawing: its contents decide how much room it needs. */
  function place() {
    const picker = element();
    if (!open || !picker) return;
    const { scrollTop } = picker;
    picker.style.maxHeight = '';
    const area = home.getBoundingClientRect();
    const { left, right } = open.anchor.getBoundingClientRect();
    // Nothing of what its control belongs to is covered: the words that are typed, the other choices.
    const { top, bottom } = (open.anchor.closest('.cells, .comp') ?? open.anchor).getBoundingClientRect();
    const anchor = { left: left - area.left, top: top - area.top, right: right - area.left, bottom: bottom - area.top };
    const room: Box = { left: EDGE, top: EDGE, right: area.width - EDGE, bottom: area.height - EDGE };
    const size = { width: picker.offsetWidth, height: picker.offsetHeight };
    const spot = (open.anchor.closest('.rail') ? placeBeside : placeNear)(anchor, size, room);
    picker.style.left = `${spot.left}px`;
    picker.style.top = `${spot.top}px`;
    picker.style.maxHeight = spot.maxHeight ? `${spot.maxHeight}px` : '';
    picker.scrollTop = scrollTop;
  }

  function toggle(key: PickerKey, anchor: HTMLElement) {
    const wasOpen = open?.anchor === anchor;
    u2.closePops();
    if (wasOpen) return;
    open = { key, anchor };
    u2.openPop({ opener: anchor, panel: element, close });
    redraw();
    const first = element()?.querySelector<HTMLElement>('.is-on, button');
    first?.focus({ preventScroll: true });
    first?.scrollIntoView({ block: 'nearest' });
  }

  return {
    view,
    place,
    isOpen: (key: PickerKey, anchor?: Element) => open?.key === key && (!anchor || open.anchor === anchor),
    /** For the control of a choice: opens its list, or closes it. */
    press: (key: PickerKey) => (event: Event) => {
      if (event.currentTarget instanceof HTMLElement) toggle(key, event.currentTarget);
    },
  };
}
