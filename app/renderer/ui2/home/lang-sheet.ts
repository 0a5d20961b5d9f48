import { html, nothing } from 'lit-html';
import type { LanguageRow } from '../../../shared/languages';
import { spokenCode, writtenCode } from '../../../shared/languages';
import type { Join, U2 } from '../u2';
import { nativeName } from './dims';
import { langOrder, languageTable, type Side } from './lang-order';

type Mode = 'dict' | 'calls';

declare module '../u2' {
  interface U2 {
    /** Every language of a side, the person's own first. */
    langOrder(side: Side): string[];
    /** The sheet with both languages of a dictation, or of a call. */
    openLangs(mode?: Mode, side?: Side): void;
  }
}

const SIDES: readonly Side[] = ['speak', 'write'];
const FAVOURITES_SHOWN = 6;
const TURN_MS = 480;
const SLIDE_MS = 420;
const SETTLES = 'cubic-bezier(0.2, 0.8, 0.25, 1)';

const WORDS = {
  dict: {
    title: 'Ваши языки',
    speak: { title: 'Я говорю', find: 'Найти язык, на котором говорите' },
    write: { title: 'Murvo пишет', find: 'Найти язык, на котором писать' },
  },
  calls: {
    title: 'Языки звонка',
    speak: { title: 'Собеседник говорит', find: 'Найти язык собеседника' },
    write: { title: 'Я говорю', find: 'Найти свой язык' },
  },
} as const;

/** A Russian name finds a language in a window of any language. */
const russian = (code: string) => {
  const also: Partial<Record<string, string>> = { fa: 'фарси', nl: 'голландский' };
  try {
    const name =
      code && code !== 'auto' ? new Intl.DisplayNames(['ru'], { type: 'language' }).of(spokenCode(code)) : '';
    return `${name} ${also[code] ?? ''}`.toLowerCase();
  } catch {
    return '';
  }
};

export const joinLanguageSheet: Join<'langOrder' | 'openLangs'> = (u2: U2) => {
  const { engine, emit, ic, tr } = u2;
  const { account, favourites, pairs } = engine;
  let mode: Mode = 'dict';
  let active: Side = 'speak';
  const queries: Record<Side, string> = { speak: '', write: '' };
  const calm = matchMedia('(prefers-reduced-motion: reduce)');

  const order = (side: Side) =>
    langOrder(side, { favoriteLanguages: [...favourites.codes()], langPairUses: account.settings().langPairUses });

  function callCode(side: Side): string {
    const { callsFrom, callsTo, uiLanguage } = account.settings();
    if (side === 'speak') return callsFrom || 'auto';
    return writtenCode(callsTo ?? (uiLanguage || 'en').split('-')[0] ?? 'en');
  }

  function codeOf(side: Side): string {
    if (mode === 'calls') return callCode(side);
    return side === 'speak' ? u2.dimVal('speak') || 'auto' : u2.dimSet('lang') ? u2.dimVal('lang') : '';
  }

  function nameOf(side: Side, code: string): string {
    if (code === 'auto') return tr('Авто');
    return code === '' ? tr('Как сказано') : nativeName(languageTable(side), code);
  }

  function lineOf(side: Side, code: string): string {
    if (side === 'speak') {
      return code === 'auto' ? tr('узнаю сам') : (languageTable(side).find(([known]) => known === code)?.[1] ?? '');
    }
    if (code === '') return tr('без перевода');
    if (mode === 'dict') return tr('перевод по ходу речи');
    return tr(account.settings().callsCloud ? 'перевожу в облаке' : 'перевожу на компьютере');
  }

  /** The call's languages are settings of their own; the service's "hy" is the one that is stored. */
  function saveCall(languages: Partial<Record<Side, string>>) {
    const { speak, write } = languages;
    account.saveSettings({
      ...(speak !== undefined && { callsFrom: spokenCode(speak) || 'auto' }),
      ...(write !== undefined && { callsTo: spokenCode(write) }),
    });
    emit('callsLang');
  }

  function pick(side: Side, code: string) {
    active = side;
    if (mode === 'calls') saveCall({ [side]: code });
    else u2.pickDim(side === 'speak' ? 'speak' : 'lang', code);
    sheet.redraw();
    slideIn([side]);
  }

  /** The new language is seen to arrive. */
  function slideIn(sides = SIDES) {
    if (calm.matches) return;
    for (const side of sides) {
      for (const line of sheet.element.querySelectorAll(`[data-side=${side}] .planet > :not(.cap)`)) {
        const from = { opacity: 0, transform: 'translateX(-16px)' };
        line.animate([from, { opacity: 1, transform: 'none' }], { duration: SLIDE_MS, easing: SETTLES });
      }
    }
  }

  function swap({ currentTarget }: Event) {
    const turn = { transform: ['none', 'rotate(180deg)'] };
    if (currentTarget instanceof Element && !calm.matches) {
      currentTarget.animate(turn, { duration: TURN_MS, easing: SETTLES });
    }
    const [spoken, written] = [codeOf('speak'), codeOf('write')];
    if (spoken === 'auto' || written === '')
      return u2.toast(tr('Чтобы поменять местами, выберите оба языка'), null, 'err');
    if (mode === 'calls') saveCall({ speak: written, write: spoken });
    else pairs.swapLanguages();
    sheet.redraw();
    showChosen();
    slideIn();
  }

  function rows(side: Side): LanguageRow[] {
    const query = queries[side].trim();
    const table = languageTable(side);
    return order(side).flatMap((code) => {
      const row = table.find(([known]) => known === code);
      const fits = row && (!query || pairs.langMatches(row, query) || russian(code).includes(query.toLowerCase()));
      return fits ? [row] : [];
    });
  }

  const field = (side: Side) => sheet.element.querySelector<HTMLInputElement>(`[data-side=${side}] input`);

  /** The chosen language stands in the middle of its list. */
  function showChosen(sides = SIDES) {
    for (const side of sides) {
      const list = sheet.element.querySelector<HTMLElement>(`[data-side=${side}] .lang-list`);
      const chosen = list?.querySelector<HTMLElement>('.is-on');
      if (list) list.scrollTop = chosen ? chosen.offsetTop - (list.clientHeight - chosen.offsetHeight) / 2 : 0;
    }
  }

  function find(side: Side, query: string) {
    queries[side] = query;
    sheet.redraw();
    if (!query) return showChosen([side]);
    sheet.element.querySelector(`[data-side=${side}] .lang-list`)?.scrollTo(0, 0);
  }

  const keys = (side: Side) => (event: KeyboardEvent) => {
    const input = field(side);
    if (!input) return;
    if (event.key === 'Enter' && !event.isComposing) {
      // The field has the focus from the start: without a search, Enter chooses nothing.
      const first = queries[side].trim() ? rows(side)[0] : undefined;
      if (first) pick(side, first[0]);
      input.select();
    } else if (event.key === 'Escape' && input.value) {
      event.stopPropagation();
      input.value = '';
      find(side, '');
    }
  };

  const rowView = (side: Side, [code, english, native, flag]: LanguageRow) => {
    const isRule = code === 'auto' || code === '';
    const rule = tr(code === 'auto' ? 'Авто — узнаю сам' : 'Как сказано — без перевода');
    const isOn = codeOf(side) === code;
    return html`
      <button class="opt ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} data-code=${code} @click=${() => pick(side, code)}>
        <span class="flag">${flag ?? '🌐'}</span>
        <span class="grow">${isRule ? rule : native}${!isRule && english !== native ? html` <small class="pale">${english}</small>` : nothing}</span>
        ${ic('check', 'sm tick')}
      </button>`;
  };

  const chip = (side: Side, code: string) => {
    const isOn = codeOf(side) === code;
    const flag = languageTable(side).find(([known]) => known === code)?.[3];
    return html`
      <button class="chip ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => pick(side, code)}>
        ${flag ? html`<span class="flag">${flag}</span>` : nothing}${nameOf(side, code)}
      </button>`;
  };

  function sideView(side: Side) {
    const words = WORDS[mode][side];
    const code = codeOf(side);
    const found = rows(side);
    return html`
      <section class="lang-side ${active === side ? 'is-on' : ''}" data-side=${side}>
        <button class="planet" @click=${() => field(side)?.focus()}>
          <span class="cap">${tr(words.title)}</span>
          <b>${nameOf(side, code)}</b>
          <small class="ss">${lineOf(side, code)}</small>
        </button>
        <label class="field">
          ${ic('search', 'sm')}
          <input type="text" autocomplete="off" spellcheck="false" placeholder=${tr(words.find)} aria-label=${tr(words.find)}
            ?autofocus=${active === side} .value=${queries[side]}
            @focus=${() => {
              active = side;
              sheet.redraw();
            }}
            @input=${(event: Event) => find(side, (event.target as HTMLInputElement).value)} @keydown=${keys(side)} />
        </label>
        <div class="chips">${order(side)
          .slice(0, FAVOURITES_SHOWN)
          .map((one) => chip(side, one))}</div>
        <div class="lang-list">
          ${
            found.length > 0
              ? found.map((row) => rowView(side, row))
              : html`<p class="dim">${tr('Такого языка не нашлось. Попробуйте по-английски или на самом языке.')}</p>`
          }
        </div>
      </section>`;
  }

  const sheet = u2.makeSheet({
    id: 'u2-langs',
    classes: 'is-langs',
    label: () => tr('Языки'),
    title: () => tr(WORDS[mode].title),
    view: () => html`
      <div class="sheet-body lang-sides">
        ${sideView('speak')}
        <button class="round is-fill swap" title=${tr('Поменять местами')} aria-label=${tr('Поменять местами')} @click=${swap}>
          ${ic('swap')}
        </button>
        ${sideView('write')}
      </div>`,
  });
  engine.choices.onChange(sheet.redraw);
  u2.on('state', sheet.redraw);

  return {
    langOrder: order,
    openLangs(nextMode = 'dict', side = 'speak') {
      mode = nextMode;
      active = side;
      for (const one of SIDES) queries[one] = '';
      sheet.open();
      showChosen();
    },
  };
};
