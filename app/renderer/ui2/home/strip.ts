import { html, nothing } from 'lit-html';
import { MURVO_WRITE } from '../../../shared/languages';
import type { U2 } from '../u2';
import type { Dim, DimOption } from './dims';
import { createStripMotion } from './strip-motion';

const TABS = [
  { dim: 'who', title: 'Кому пишем', more: '+ Человек', field: 'person-name' },
  { dim: 'tone', title: 'Как звучу' },
  { dim: 'role', title: 'Кто я', more: '+ Роль', field: 'role-name' },
  { dim: 'lang', title: 'Язык' },
] as const satisfies readonly { dim: Dim; title: string; more?: string; field?: string }[];

type Tab = (typeof TABS)[number];

const LANGUAGES_SHOWN = 13;

export interface StripPorts {
  redraw(): void;
  /** Shows the screen of words at the field for a new one. */
  openWords(field: string): void;
}

/** Under the wave: one of the choices at a time, with its values in a row that can be pressed, dragged and walked. */
export function createStrip(u2: U2, { redraw, openWords }: StripPorts) {
  const { ic, tr, dimVal, dimSet, pickDim } = u2;
  let tab: Tab = TABS[0];
  let seen = '';
  let picked = false;
  let motion: ReturnType<typeof createStripMotion> | undefined;

  function languages(): DimOption[] {
    const current = currentValue();
    const codes = u2.langOrder('write').slice(0, LANGUAGES_SHOWN);
    if (!codes.includes(current)) codes.push(current);
    return codes.map((value) => {
      const [, , native = value, flag = ''] = MURVO_WRITE.find(([code]) => code === value) ?? [];
      return { value, label: value ? `${flag} ${native}`.trim() : tr('Как сказано') };
    });
  }

  function options(): DimOption[] {
    if (tab.dim === 'lang') return languages();
    const all = u2.dimOptions(tab.dim);
    if (tab.dim !== 'who') return all;
    return [...all.filter(({ value }) => value === 'none'), ...all.filter(({ value }) => value !== 'none')];
  }

  const currentValue = () => (tab.dim === 'lang' && !dimSet('lang') ? '' : dimVal(tab.dim));
  const chosenIndex = () => options().findIndex(({ value }) => value === currentValue());

  function choose(value: string) {
    if (value === currentValue()) return motion?.place(true);
    picked = true;
    pickDim(tab.dim, value);
  }

  function step(by: 1 | -1) {
    const all = options();
    const next = all[Math.min(Math.max(Math.max(0, chosenIndex()) + by, 0), all.length - 1)];
    if (next) choose(next.value);
  }

  function openTab(next: Tab) {
    if (next === tab) return;
    tab = next;
    motion?.restart();
    redraw();
  }

  const tabView = (one: Tab) => html`
    <button class="tab ${one === tab ? 'is-on' : ''} ${dimSet(one.dim) ? 'is-set' : ''}" role="tab"
      aria-selected=${one === tab} @click=${() => openTab(one)}>${tr(one.title)}</button>`;

  function moreView() {
    if (tab.dim === 'lang')
      return html`<button class="val is-more" @click=${() => u2.openLangs()}>${tr('Все языки')}</button>`;
    if (!('more' in tab)) return nothing;
    const { more, field } = tab;
    return html`<button class="val is-more" @click=${() => openWords(field)}>${tr(more)}</button>`;
  }

  const arrow = (by: 1 | -1, title: string, isEnd: boolean) => html`
    <button class="round is-sm" title=${tr(title)} aria-label=${tr(title)} ?disabled=${isEnd} @click=${() => step(by)}>
      ${ic(by < 0 ? 'left' : 'right', 'sm')}
    </button>`;

  function view() {
    const all = options();
    const chosen = chosenIndex();
    const hasArrows = all.length > 1;
    return html`
      <div class="strip">
        <div class="tabs" role="tablist">${TABS.map(tabView)}</div>
        <div class="reel">
          ${hasArrows ? arrow(-1, 'Предыдущий (←)', chosen <= 0) : nothing}
          <div class="reel-box">
            <div class="reel-row">
              ${all.map(
                ({ value, label }, index) => html`
                  <button class="val ${index === chosen ? 'is-on' : ''}" aria-pressed=${index === chosen}
                    @click=${() => choose(value)}>${label}</button>`,
              )}
              ${moreView()}
            </div>
          </div>
          ${hasArrows ? arrow(1, 'Следующий (→)', chosen < 0 || chosen === all.length - 1) : nothing}
        </div>
      </div>`;
  }

  /** After each drawing: a row that has changed goes to its chosen value. */
  function drawn(home: HTMLElement) {
    const signature = JSON.stringify([tab.dim, currentValue(), options(), u2.lang()]);
    if (signature === seen) return;
    seen = signature;
    const smoothly = picked;
    picked = false;
    if (!motion) {
      const [box, row] = [home.querySelector<HTMLElement>('.reel-box'), home.querySelector<HTMLElement>('.reel-row')];
      if (box && row) motion = createStripMotion(box, row, chosenIndex);
    }
    requestAnimationFrame(() => motion?.place(smoothly));
  }

  return { view, drawn, step };
}
