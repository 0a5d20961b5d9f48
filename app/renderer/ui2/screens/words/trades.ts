import type { Profession } from '../../../../shared/words';
import type { IconName } from '../../core/icons';

/** What most people look for. */
const FIRST = [
  ...['developer', 'doctor', 'lawyer', 'teacher', 'marketer', 'sales'],
  ...['designer', 'realtor', 'finance', 'barber', 'chef', 'driver'],
];
/** With fewer of them the catalogue is another one, and its own order says more. */
const FIRST_LEAST = 6;

const ICONS: Partial<Record<string, IconName>> = {
  health: 'heart',
  beauty: 'scissors',
  law_money: 'scales',
  it: 'chip',
  business: 'role',
  build: 'helmet',
  transport: 'car',
  food: 'fork',
  home: 'home',
  media: 'camera',
  learning: 'book',
  civic: 'shield',
};
export const tradeIcon = ({ group = '' }: Profession): IconName => ICONS[group] ?? 'role';

export function firstTrades(all: readonly Profession[]): readonly Profession[] {
  const first = FIRST.flatMap((id) => all.filter((trade) => trade.id === id));
  return first.length < FIRST_LEAST ? all.slice(0, FIRST.length) : first;
}

export function foundTrades(all: readonly Profession[], typed: string, labelOf: (trade: Profession) => string) {
  const query = typed.toLowerCase();
  return all.filter((trade) => labelOf(trade).toLowerCase().includes(query) || trade.id.includes(query));
}
