import { html } from 'lit-html';
import type { Profession, Role } from '../../../shared/words';
import { latest } from '../../kit/latest';
import type { Sheet } from '../sheet';
import { createDirectoryBlock } from './directory';
import { createTrades } from './trades';
import { keepFocus } from './widgets';

/** The person's roles, and a ready-made one for every profession: one press makes it and takes it on. */
export function createRolesBlock(sheet: Sheet) {
  const { engine, text } = sheet;
  const { choices } = engine;
  const { professions, roles } = engine.records;
  const turn = latest();

  const isCurrent = (role: Role | undefined) => role !== undefined && role.id === choices.value('role');

  async function take(trade: Profession) {
    const isNewest = turn();
    const known = roles.ofTrade(trade.id);
    if (known) return choices.setPick('role', known.id);
    const answer = await roles.createFromTrade(trade.id, professions.tradeLabel(trade));
    if (!answer.ok) {
      const line = answer.why === 'full' ? 'wdRolesLimit' : 'wdRolesSaveFailed';
      if (answer.status !== 401) engine.showNotice(text(line), true);
      return;
    }
    const made = answer.made ?? roles.ofTrade(trade.id);
    // Another one was pressed meanwhile.
    if (made && isNewest()) choices.setPick('role', made.id);
    keepFocus(sheet, `#words-ready [data-trade="${CSS.escape(trade.id)}"] button`);
  }

  const chip = (trade: Profession) => {
    const role = roles.ofTrade(trade.id);
    const name = professions.tradeLabel(trade);
    return html`
      <li data-trade=${trade.id}>
        <button class="chip ${role ? 'is-on' : ''}" title=${isCurrent(role) ? text('wdRolesCurrent') : ''} @click=${() => take(trade)}>${role ? `✓ ${name}` : name}</button>
      </li>`;
  };

  const ready = createTrades(sheet, {
    id: 'words-ready',
    title: 'wdRolesPresetsHeader',
    isTaken: ({ id }) => roles.ofTrade(id) !== undefined,
    chip,
  });

  return createDirectoryBlock<Role>(sheet, {
    kind: 'Roles',
    entries: roles,
    nameOf: (role) => (isCurrent(role) ? `${role.name} · ${text('wdRolesCurrent')}` : role.name),
    extras: ready.view,
  });
}
