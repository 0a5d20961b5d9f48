import { html } from 'lit-html';
import type { IconName } from '../core/icons';
import type { U2 } from '../u2';

/**
 * The device that keys are written to is closed to ordinary users as a rule. It is not there before something has loaded its
 * module, and after the next start it has to be open before.
 */
const OPEN_DEVICE = `echo 'KERNEL=="uinput", TAG+="uaccess", OPTIONS+="static_node=uinput"' | sudo tee /etc/udev/rules.d/70-uinput.rules; sudo udevadm control --reload; sudo modprobe uinput; sudo udevadm trigger /dev/uinput`;

const commandOf = ({ engine }: U2) => engine.environment.lastEnv()?.toggleCommand ?? 'murvo --toggle';

/** Only both Control keys and a mouse's buttons are heard over every window there. */
export const bindKeyLine = (u2: U2) =>
  u2
    .tr('На Wayland эта кнопка работает не везде — назначьте её команде murvo --toggle в настройках системы')
    .replace('murvo --toggle', () => commandOf(u2));

/** Wayland keeps programs from each other's windows. What is missing for ours, each with the command that brings it. */
export function createWaylandNeeds(u2: U2, redraw: () => void) {
  const { engine, tr, ic, copyText, toast } = u2;
  const env = engine.environment.lastEnv;
  engine.environment.onChange(redraw);

  async function copy(command: string) {
    toast(tr((await copyText(command)) ? 'Скопировано' : 'Не удалось скопировать'));
  }

  const need = (icon: IconName, why: string, command: string) => html`
    <div class="row is-wide need">
      ${ic(icon)}
      <span class="grow"><b class="tt">${tr(why)}</b><code class="ss">${command}</code></span>
      <button class="btn is-sm is-icon" data-tip=${tr('Копировать')} aria-label=${tr('Копировать')} @click=${() => copy(command)}>
        ${ic('copy')}
      </button>
    </div>`;

  function rows() {
    const report = env();
    if (report?.session !== 'wayland') return [];
    const { canPaste, needsInputGroup } = report;
    return [
      !canPaste && need('enter', 'Чтобы текст вставлялся в другие программы', OPEN_DEVICE),
      needsInputGroup &&
        need(
          'clock',
          'Чтобы Ctrl Ctrl работали в любом окне — потом войдите в систему заново',
          'sudo usermod -aG input $USER',
        ),
      need('mouse', 'Для своей кнопки — назначьте её этой команде в настройках системы', commandOf(u2)),
    ].filter(Boolean);
  }

  return {
    isWayland: () => env()?.session === 'wayland',
    rows,
    view: () => html`<div class="card needs">${rows()}</div>`,
  };
}
