import { html, nothing, render } from 'lit-html';
import { accountMail } from '../../engine/account';
import { ask } from '../../kit/ask';
import type { Join } from '../u2';

export interface AccountSummary {
  name: string;
  /** Empty for an account of this device alone, whose address is made up. */
  email: string;
}

export type AccountAction = 'settings' | 'support' | 'out';

declare module '../u2' {
  interface U2 {
    acctInfo(): AccountSummary;
    accountAct(action: AccountAction): Promise<void>;
  }
}

const ENTRIES = [
  { action: 'settings', icon: 'gear', title: 'Настройки' },
  { action: 'support', icon: 'chat', title: 'Поддержка' },
  { action: 'out', icon: 'out', title: 'Выйти' },
] as const;

/** Who is signed in, at the right end of the title bar, and what can be done about it. */
export const joinAccount: Join<'acctInfo' | 'accountAct'> = (u2) => {
  const { api, engine, tr, ic } = u2;
  const place = u2.barPlace('account');
  const menu = u2.makePop({ panel: () => place.querySelector('.menu'), redraw: draw });
  let told = '';

  function acctInfo(): AccountSummary {
    const state = engine.account.state();
    const email = accountMail(state);
    const [local = ''] = email.split('@');
    const name = state?.account?.name.trim() || local.charAt(0).toUpperCase() + local.slice(1) || tr('Гость');
    return { name, email };
  }
  const initial = (name: string) => [...name][0] ?? '';

  async function accountAct(action: AccountAction) {
    if (action !== 'out') u2.show(action);
    else if (await u2.confirm(tr('Выйти из аккаунта?'), tr('Выйти'))) await ask(() => api.logout());
  }

  const menuView = ({ name, email }: AccountSummary) => html`
    <div class="menu pop is-right">
      <div class="who">
        <span class="ava is-round is-lg" aria-hidden="true">${initial(name)}</span>
        <span class="grow"><b class="cut">${name}</b><span class="ss cut">${email}</span></span>
      </div>
      <hr />
      ${ENTRIES.map(
        ({ action, icon, title }) => html`
          <button class="opt ${action === 'out' ? 'is-danger' : ''}" @click=${() => {
            u2.closePops();
            accountAct(action);
          }}>${ic(icon)}<span class="grow">${tr(title)}</span>${action === 'out' ? nothing : ic('right', 'sm')}</button>`,
      )}
    </div>`;

  function draw() {
    const account = acctInfo();
    render(
      html`
        <button id="u2-acct" class="acct" aria-expanded=${menu.isOpen()} @click=${menu.toggle}>
          <span class="ava is-round" aria-hidden="true">${initial(account.name)}</span><span class="cut">${account.name}</span>${ic('down', 'sm')}
        </button>
        ${menu.isOpen() ? menuView(account) : nothing}`,
      place,
    );
    const now = JSON.stringify([account, u2.lang()]);
    if (now === told) return;
    told = now;
    u2.emit('account');
  }

  u2.on('state', draw);
  u2.on('active', draw);
  u2.on('lang', draw);
  return { acctInfo, accountAct };
};
