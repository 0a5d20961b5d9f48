import { html, nothing, render } from 'lit-html';
import type { Join } from '../u2';

/** Says in the title bar that the service is out of reach, and what works all the same. */
export const joinBand: Join = (u2) => {
  const { tr, ic } = u2;
  let isOffline = false;

  const comfort = () =>
    u2.earLocal()
      ? tr('Диктовка работает на этом компьютере · пробую снова')
      : tr('Пробую снова каждые несколько секунд');

  function draw() {
    render(
      isOffline
        ? html`
          <p class="off" title=${comfort()}>
            ${ic('globe', 'sm')}<b>${tr('Нет связи с Murvo')}</b><span>${comfort()}</span><i class="dot is-live"></i>
          </p>`
        : nothing,
      u2.barPlace('band'),
    );
  }

  // Read out when it appears.
  u2.barPlace('band').setAttribute('role', 'status');
  u2.on('offline', (yes) => {
    isOffline = yes;
    draw();
  });
  u2.on('ear', draw);
  u2.on('lang', draw);
  return {};
};
