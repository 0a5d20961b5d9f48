import { html, type TemplateResult } from 'lit-html';
import type { EnvironmentReport } from '../../shared/environment';
import { ask } from '../kit/ask';
import type { Sheet } from './sheet';

type Mark = 'ok' | 'bad' | 'dim';
type Line = readonly [mark: Mark, text: string | TemplateResult];

const SESSIONS: Readonly<Record<string, string>> = { x11: 'X11', wayland: 'Wayland', dwm: 'Windows' };

function shortcutLine({ hotkeyReliable, hotkeyConflict, hotkeyActive, hotkeyWanted }: EnvironmentReport): Line[] {
  if (!hotkeyReliable) return [['bad', '! On Wayland bind the hotkey in system settings']];
  if (!hotkeyConflict) return [];
  if (hotkeyActive) return [['bad', `! ${hotkeyWanted} taken by another app — using ${hotkeyActive}`]];
  return [['bad', `✗ ${hotkeyWanted} taken by another app and no free fallback — pick another in Settings`]];
}

/** What this computer lets the program do, line by line. */
export function readinessLines(env: EnvironmentReport): Line[] {
  const isMac = env.session === 'quartz';
  const isWayland = env.session === 'wayland';
  const listens: Line = ['ok', '✓ Push-to-talk listening'];
  const lines: Line[] = [];
  if (!isMac) lines.push(['dim', html`Session: <b>${SESSIONS[env.session] ?? 'unknown'}</b>`]);
  if (env.canPaste) lines.push(['ok', '✓ Types into other windows']);
  else lines.push(['bad', `✗ Cannot type into other windows${isWayland ? ' — needs the ydotool helper' : ''}`]);
  if (isMac ? env.grantGranted : env.globalKeysActive) lines.push(listens);
  else if (!isMac) lines.push(['bad', `✗ Push-to-talk off${env.needsInputGroup ? ' — join the “input” group' : ''}`]);
  lines.push(...shortcutLine(env));
  if (!env.secureStorage) lines.push(['bad', "! No system keyring — you'll log in again after a restart"]);
  return lines;
}

function grantLines({ engine, api, text }: Sheet, env: EnvironmentReport): Line[] {
  if (!env.grantRequired) return [];
  const button = (id: string, label: string, act: () => Promise<unknown>) => html`
    <button id=${id} class="btn is-sm" @click=${() => ask(act)}>${label}</button>`;
  // Asking again would bring back a dialog that a running program can't satisfy.
  if (engine.environment.grantNeedsRestart()) {
    return [
      ['bad', html`! ${text('grantRestart')} ${button('grant-restart', text('grantRestartBtn'), api.restartApp)}`],
    ];
  }
  if (env.grantGranted) return [['ok', '✓ Accessibility granted']];
  return [
    ['bad', html`✗ Needs Accessibility access ${button('grant-access', 'Grant access', api.requestGrant)}`],
    ['dim', text('grantStale')],
  ];
}

export function readinessView(sheet: Sheet): TemplateResult[] {
  const env = sheet.engine.environment.lastEnv();
  if (!env) return [];
  const lines = [...readinessLines(env), ...grantLines(sheet, env)];
  if (env.session === 'quartz' && env.nativeInput === false) {
    lines.push(['bad', '! Using the System Events fallback for pasting']);
  }
  return lines.map(([mark, line]) => html`<p class="ready is-${mark}">${line}</p>`);
}
