import type { MenuItem } from '../shell/contract';
import type { Value, Variant } from './dbus-lite-wire';

type Properties = ReadonlyMap<string, Variant>;

interface MenuNode {
  readonly id: number;
  readonly properties: Properties;
  readonly children: number[];
  readonly click: (() => void) | undefined;
}

export interface MenuChanges {
  updated: (readonly [id: number, properties: Value])[];
  removed: (readonly [id: number, names: string[]])[];
  layout: boolean;
}

/** Depth -1: every level. No names: every property. */
export interface MenuModel {
  set(template: readonly MenuItem[]): MenuChanges;
  layout(id: number, depth: number, names: readonly string[]): Value[] | undefined;
  group(ids: readonly number[], names: readonly string[]): Value[];
  item(id: number): MenuNode | undefined;
  has(id: number): boolean;
  revision(): number;
  count(): number;
}

const text = (value: string): Variant => ({ sig: 's', value });
const flag = (value: boolean): Variant => ({ sig: 'b', value });
const ROOT: Properties = new Map([['children-display', text('submenu')]]);

/**
 * The menu as the desktop's tray host knows it: by numbers. A host that meets new numbers throws its copy away and
 * rebuilds it item by item, so an item keeps its number for as long as the program runs, also while it is away.
 */
export function menuModel(): MenuModel {
  const numbers = new Map<string, number>();
  let nodes = new Map<number, MenuNode>([[0, { id: 0, properties: ROOT, children: [], click: undefined }]]);
  let revision = 1;

  function numberOf(key: string): number {
    const id = numbers.get(key) ?? numbers.size + 1;
    numbers.set(key, id);
    return id;
  }

  function build(template: readonly MenuItem[]): Map<number, MenuNode> {
    const menu = new Map<number, MenuNode>();
    function walk(items: readonly MenuItem[], parentKey: string, parent: MenuNode): void {
      const unnamed = { separator: 0, item: 0 };
      for (const item of items) {
        const kind = item.type === 'separator' ? 'separator' : 'item';
        // Quotes keep a named item apart from an unnamed one.
        const name = item.id ? JSON.stringify(item.id) : `${kind} ${++unnamed[kind]}`;
        const key = `${parentKey}\n${name}`;
        const id = numberOf(key);
        // Two siblings of one name would answer to one number.
        if (menu.has(id)) continue;
        const node = { id, properties: propertiesOf(item), children: [], click: item.click };
        menu.set(id, node);
        parent.children.push(id);
        if (item.submenu) walk(item.submenu, key, node);
      }
    }
    const root = { id: 0, properties: ROOT, children: [], click: undefined };
    menu.set(0, root);
    walk(template, '', root);
    return menu;
  }

  function tree(node: MenuNode, depth: number, names: readonly string[]): Value[] {
    const children = depth === 0 ? [] : node.children.flatMap((id) => nodes.get(id) ?? []);
    const below = depth < 0 ? -1 : depth - 1;
    return [
      node.id,
      chosen(node.properties, names),
      children.map((child) => ({ sig: '(ia{sv}av)', value: tree(child, below, names) })),
    ];
  }

  return {
    set(template) {
      const next = build(template);
      const changes = compare(nodes, next);
      nodes = next;
      if (changes.layout) revision += 1;
      return changes;
    },
    layout(id, depth, names) {
      const node = nodes.get(id);
      return node && tree(node, depth, names);
    },
    group(ids, names) {
      const wanted = ids.length > 0 ? ids : [...nodes.keys()];
      return wanted.flatMap((id) => {
        const node = nodes.get(id);
        return node ? [[id, chosen(node.properties, names)]] : [];
      });
    },
    item: (id) => nodes.get(id),
    has: (id) => nodes.has(id),
    revision: () => revision,
    count: () => nodes.size - 1,
  };
}

function propertiesOf(item: MenuItem): Properties {
  const properties = new Map<string, Variant>();
  const separator = item.type === 'separator';
  if (item.visible === false) properties.set('visible', flag(false));
  if (separator) properties.set('type', text('separator'));
  // A single underline would turn the next character into a mnemonic.
  else properties.set('label', text((item.label ?? '').replaceAll('_', '__')));
  if (item.enabled === false && !separator) properties.set('enabled', flag(false));
  if (item.type === 'checkbox' || item.type === 'radio') {
    properties.set('toggle-type', text(item.type === 'radio' ? 'radio' : 'checkmark'));
    properties.set('toggle-state', { sig: 'i', value: item.checked === true ? 1 : 0 });
  }
  if (item.submenu) properties.set('children-display', text('submenu'));
  return properties;
}

function chosen(properties: Properties, names: readonly string[]): Value {
  return [...properties].filter(([name]) => names.length === 0 || names.includes(name));
}

function compare(before: ReadonlyMap<number, MenuNode>, now: ReadonlyMap<number, MenuNode>): MenuChanges {
  const changes: MenuChanges = { updated: [], removed: [], layout: [...before.keys()].some((id) => !now.has(id)) };
  for (const node of now.values()) {
    const old = before.get(node.id);
    if (!old || String(old.children) !== String(node.children)) changes.layout = true;
    if (!old) continue;
    const updated = [...node.properties].filter(([name, { sig, value }]) => {
      const was = old.properties.get(name);
      return was?.sig !== sig || was.value !== value;
    });
    const removed = [...old.properties.keys()].filter((name) => !node.properties.has(name));
    if (updated.length > 0) changes.updated.push([node.id, updated]);
    if (removed.length > 0) changes.removed.push([node.id, removed]);
  }
  return changes;
}
