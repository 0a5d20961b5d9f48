import { html, nothing, render, svg } from 'lit-html';
import { ask } from '../../kit/ask';
import type { Join } from '../core';
import type { IconName } from '../core/icons';
import { entryOf, SCREEN_NAMES, type Screen } from '../core/routing';

declare module '../core' {
  interface U2 {
    /** The signed-in window. */
    readonly root: HTMLElement;
    /** The first launch draws here. */
    readonly obRoot: HTMLElement;
    /** Where a screen draws. */
    section(name: Screen): HTMLElement;
  }
}

const TITLES: Record<Screen, { icon: IconName; title: string }> = {
  home: { icon: 'wave', title: 'Главная' },
  journal: { icon: 'clock', title: 'Журнал' },
  words: { icon: 'book', title: 'Слова' },
  voice: { icon: 'person', title: 'Голос' },
  stats: { icon: 'stats', title: 'Статистика' },
  notes: { icon: 'notes', title: 'Заметки' },
  calls: { icon: 'call', title: 'Звонки' },
  settings: { icon: 'gear', title: 'Настройки' },
  support: { icon: 'chat', title: 'Поддержка' },
  voicemsg: { icon: 'speaker', title: 'Голосовые' },
};

const UPPER: readonly Screen[] = ['home', 'journal', 'words', 'voice', 'stats', 'notes', 'calls'];

const GLYPHS = {
  dash: svg`<path d="M2 6h8" />`,
  square: svg`<rect x="2" y="2" width="8" height="8" rx="2" />`,
  cross: svg`<path d="M2.5 2.5l7 7M9.5 2.5l-7 7" />`,
};

/** The title bar, the sidebar, and a section for every screen. */
export const joinFrame: Join<'root' | 'obRoot' | 'section'> = (u2) => {
  const { api, tr, ic } = u2;
  const root = document.createElement('div');
  root.id = 'ui2';
  root.hidden = true;
  const obRoot = document.createElement('div');
  obRoot.id = 'ui2ob';
  obRoot.hidden = true;
  document.body.append(root, obRoot);

  const entry = (name: Screen) => {
    const { icon, title } = TITLES[name];
    const isOn = entryOf(u2.screen()) === name;
    return html`
      <button class="nav ${isOn ? 'is-on' : ''}" data-s=${name} aria-current=${isOn ? 'page' : nothing}
        @click=${() => u2.show(name)}>${ic(icon)}<span>${tr(title)}</span></button>`;
  };

  const windowButton = (title: string, act: () => Promise<unknown>, glyph: unknown) => html`
    <button class="round" title=${tr(title)} aria-label=${tr(title)} @click=${() => ask(act)}>
      <svg viewBox="0 0 12 12" aria-hidden="true">${glyph}</svg>
    </button>`;

  function draw() {
    render(
      html`
        <div id="win" class="mwin">
          <header class="tbar">
            <div class="brand">MURVO</div>
            <span class="grow"></span>
            <div class="wbtns">
              ${windowButton('Свернуть', api.minimize, GLYPHS.dash)}
              ${windowButton('Развернуть', api.toggleMaximise, GLYPHS.square)}
              ${windowButton('Закрыть', api.close, GLYPHS.cross)}
            </div>
          </header>
          <nav class="side">
            ${UPPER.filter((name) => name !== 'calls' || api.platform === 'linux').map(entry)}
            <span class="grow"></span>
            ${entry('settings')}
          </nav>
          ${SCREEN_NAMES.map(
            (name) =>
              html`<section class="screen ${u2.screen() === name ? 'is-on' : ''}" data-screen=${name}></section>`,
          )}
          <div id="u2-sheets"></div>
        </div>`,
      root,
    );
  }

  const section = (name: Screen) => root.querySelector(`[data-screen=${name}]`) as HTMLElement;

  draw();
  for (const name of SCREEN_NAMES) {
    render(html`<header class="head"><h1>${tr(TITLES[name].title)}</h1></header>`, section(name));
  }
  u2.on('screen', draw);
  u2.on('lang', draw);
  u2.on('ob', (shown) => {
    root.hidden = shown;
    obRoot.hidden = !shown;
  });
  return { root, obRoot, section };
};
