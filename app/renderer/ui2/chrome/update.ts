/*
 * Tells of a newer version and leads to installing it. What the main process reports is merged
 * into one shared state object, and an `update` event then redraws the banner on the home and the
 * sheet. The banner opens the sheet, whose main button either opens the download page or starts
 * the installation, depending on `canInstall`. While `busy` is set the sheet shows the restart
 * instead of the offer, and a splash takes its place if the installation lasts long enough.
 */
import { html, nothing, render } from 'lit-html';
import { ask } from '../../kit/ask';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** What is known of a newer version. */
    readonly updateState: { ver: string; avail: boolean; canInstall: boolean; busy: boolean };
    /** Opens the update's sheet, or says that there is none. */
    openUpdate(): void;
  }
}

/** The rocket has left by then. */
const LAUNCH_MS = 700;
const STEPS = ['Скачивание', 'Установка', 'Перезапуск'];

export const joinUpdate: Join<'updateState' | 'openUpdate'> = (u2) => {
  const { api, engine, tr, ic } = u2;
  const updateState = { ver: '', avail: false, canInstall: false, busy: false };
  // Read at every call, as the account state may be absent at first; the version is then an empty
  // string.
  const version = () => engine.account.state()?.version ?? '';

  const splash = document.createElement('div');
  splash.id = 'splash';
  splash.hidden = true;
  splash.setAttribute('role', 'status');
  u2.overlay.append(splash);

  // Steps before `current` get a tick, `current` is lit, and later ones show their number. With
  // `steps(1)` the download is ticked and the installation is lit as 2; `steps(2)` lights the
  // restart as 3.
  const steps = (current: number) => html`
    <ol class="steps">
      ${STEPS.map((step, index) => {
        const state = index < current ? 'is-done' : index === current ? 'is-on' : '';
        return html`<li class=${state}><i>${index < current ? ic('check', 'sm') : index + 1}</i>${tr(step)}</li>`;
      })}
    </ol>`;

  const offer = () => html`
    <div class="sheet-body update">
      <p class="dim">${tr('У вас %1', version())}</p>
      ${updateState.canInstall ? steps(1) : nothing}
      <ul class="ticks">
        ${(
          updateState.canInstall
            ? ['Новая версия уже скачана', 'Murvo перезапустится сам — это несколько секунд']
            : ['Новая версия ждёт на сайте', 'Скачайте и поставьте поверх — настройки останутся']
        ).map((line) => html`<li>${ic('check', 'sm')}${tr(line)}</li>`)}
      </ul>
      <div class="sheet-acts">
        <button class="btn" @click=${() => sheet.close()}>${tr('Позже')}</button>
        <button class="btn is-main" autofocus @click=${go}>
          ${tr(updateState.canInstall ? 'Обновить сейчас' : 'Открыть страницу загрузки')}
        </button>
      </div>
    </div>`;

  const restarting = () => html`
    <div class="sheet-body update">
      <p class="dim">${tr('Murvo откроется сам')}</p>
      <div class="under-way"></div>
      ${steps(2)}
    </div>`;

  // Title and view are functions that read `busy`, so a plain `redraw` turns the offer into the
  // restart.
  const sheet = u2.makeSheet({
    id: 'u2-update',
    label: () => tr('Обновление'),
    title: () => (updateState.busy ? tr('Перезапуск') : `Murvo ${updateState.ver}`),
    view: () => (updateState.busy ? restarting() : offer()),
    mayClose: () => !updateState.busy,
  });

  function drawSplash() {
    render(
      html`<svg aria-hidden="true"><use href="#ribbon" /></svg><b>MURVO</b><span>${tr('Перезапуск…')}</span><i class="under-way"></i>`,
      splash,
    );
  }

  async function go() {
    // A second press during the installation must not start another one.
    if (updateState.busy) return;
    if (!updateState.canInstall) {
      ask(() => api.openDownloadPage());
      sheet.close();
      return;
    }
    updateState.busy = true;
    sheet.redraw();
    // Cancelled below on failure, so an installation that fails within 700 ms never shows the
    // splash.
    const launch = setTimeout(() => {
      sheet.close();
      drawSplash();
      splash.hidden = false;
    }, LAUNCH_MS);
    const answer = await ask(() => api.installUpdate());
    // On success `busy` stays set and the splash stays up until the restart. An empty answer or
    // `ok: false` is a failure; an answer without `ok` counts as success.
    if (answer && answer.ok !== false) return;
    clearTimeout(launch);
    updateState.busy = false;
    splash.hidden = true;
    sheet.close();
    u2.toast(tr('Не получилось — обновление поставится при следующем запуске'), null, 'err');
  }

  const banner = document.createElement('div');
  function drawBanner() {
    // The home hides it with what else makes room for typing and for a result.
    if (!banner.isConnected) document.getElementById('home')?.append(banner);
    render(
      updateState.avail
        ? html`
          <button class="news" @click=${() => u2.openUpdate()}>
            ${ic('download')}
            <span>
              <b>${tr('Доступно обновление %1', updateState.ver)}</b>
              <span class="ss">${tr(updateState.canInstall ? 'Скачано — нужен перезапуск' : 'Новая версия на сайте')}</span>
            </span>
            <span class="btn is-sm">${tr('Обновить')}</span>
          </button>`
        : nothing,
      banner,
    );
  }
  u2.on('update', drawBanner);
  u2.on('update', sheet.redraw);
  u2.on('lang', drawBanner);

  api.onUpdateAvailable((update) => {
    if (!update) return;
    // The object is changed in place because `u2.updateState` and the closures above hold this
    // same one; a new object would leave them with old values. Anything but a strict `true` for
    // `canInstall` leads to the download page.
    Object.assign(updateState, { avail: true, ver: update.version || '', canInstall: update.canInstall === true });
    u2.emit('update');
  });

  return {
    updateState,
    openUpdate() {
      if (updateState.avail) sheet.open();
      else u2.toast(tr('У вас последняя версия %1', version()));
    },
  };
};
