import { html } from 'lit-html';
import { ask } from '../../../kit/ask';
import type { IconName } from '../../core/icons';
import type { U2 } from '../../u2';

/** What a Mac has to allow, with the way to where it is allowed. */
export function createGrants(u2: U2, redraw: () => void) {
  const { api, engine, ic, tr } = u2;
  const { environment } = engine;
  let micAccess = '';
  const isRequired = () => environment.lastEnv()?.grantRequired === true;

  const button = (id: string, label: string, act: () => Promise<unknown>) => html`
    <button id=${id} class="btn is-sm" @click=${() => ask(act)}>${tr(label)}</button>`;

  function accessibility() {
    if (environment.grantNeedsRestart()) {
      return {
        line: tr('Включён — перезапустите Murvo, чтобы он заработал'),
        control: button('set-restart', 'Перезапустить', api.restartApp),
        classes: 'is-warn',
      };
    }
    if (environment.lastEnv()?.grantGranted) {
      return {
        line: tr('Включён — текст вставляется сам, fn слушает'),
        control: html`<span class="ok">${ic('check', 'sm')}${tr('Разрешено')}</span>`,
      };
    }
    const hint = tr('Уже включён там? Выберите Murvo, нажмите −, потом добавьте снова +');
    return {
      line: `${tr('Нужен, чтобы текст вставлялся сам и работала fn.')} ${hint}`,
      control: button('set-grant', 'Открыть настройки', api.requestGrant),
      classes: 'is-warn',
    };
  }

  const microphone = () => ({
    icon: 'micoff' as IconName,
    title: tr('Доступ к микрофону'),
    line: tr('macOS не даёт Murvo микрофон — включите Murvo в «Конфиденциальность и безопасность → Микрофон»'),
    control: button('set-mic-access', 'Открыть настройки', () => api.openPrivacyPane('microphone')),
    classes: 'is-warn',
  });

  return {
    rows() {
      if (!isRequired()) return [];
      const text = { icon: 'shield' as IconName, title: tr('Универсальный доступ'), ...accessibility() };
      return ['denied', 'restricted'].includes(micAccess) ? [text, microphone()] : [text];
    },
    async refreshMicAccess() {
      if (!isRequired()) return;
      const answer = await ask(() => api.getMicAccess());
      if (!answer) return;
      micAccess = answer.status;
      redraw();
    },
  };
}
