import type { Bus } from './dbus-lite';
import { isList, type Message, type Value, type Variant } from './dbus-lite-wire';
import type { Pixmap } from './tray-linux-icon';
import {
  INTROSPECTABLE,
  ITEM,
  ITEM_PATH,
  introspection,
  MENU,
  MENU_PATH,
  PEER,
  PROPERTIES,
} from './tray-linux-interfaces';
import type { MenuModel } from './tray-linux-menu';

export interface ItemFacts {
  id: string;
  title: string;
  toolTip: string;
  icon: readonly Pixmap[];
}

export interface AnswerPorts {
  menu: MenuModel;
  facts(): ItemFacts;
  activate(): void;
  /** The menu is about to be read by a person: the last moment to bring it up to date. */
  opening(): void;
  /** Runs an action once the answer is out: it may take long, and the tray host waits. */
  later(action: () => void): void;
}

type Replier = Pick<Bus, 'reply' | 'fail'>;
type Answer = (call: Message, bus: Replier) => void;

const INVALID = 'org.freedesktop.DBus.Error.InvalidArgs';

const numberFrom = (value: Value) => (typeof value === 'number' ? value : -1);
const numbersFrom = (value: Value) => (isList(value) ? value.map(numberFrom) : []);
const textsFrom = (value: Value) => (isList(value) ? value.filter((entry) => typeof entry === 'string') : []);

/** Answers the tray host's calls; false for a call that nobody here takes. */
export function createAnswers(ports: AnswerPorts): (call: Message, bus: Replier) => boolean {
  const tables = {
    item: new Map(Object.entries(itemAnswers(ports))),
    menu: new Map(Object.entries(menuAnswers(ports))),
    properties: new Map(Object.entries(propertyAnswers(ports))),
  };

  function answerTo({ iface, path = '', member = '' }: Message): Answer | undefined {
    if (iface === PEER) return member === 'Ping' ? done : undefined;
    if (iface === INTROSPECTABLE) {
      const xml = member === 'Introspect' ? introspection(path) : undefined;
      return xml === undefined ? undefined : (call, bus) => bus.reply(call, 's', [xml]);
    }
    if (iface === PROPERTIES) return tables.properties.get(member);
    if (iface === ITEM && path === ITEM_PATH) return tables.item.get(member);
    return iface === MENU && path === MENU_PATH ? tables.menu.get(member) : undefined;
  }

  return (call, bus) => {
    const answer = answerTo(call);
    answer?.(call, bus);
    return answer !== undefined;
  };
}

const done: Answer = (call, bus) => bus.reply(call);

const itemAnswers = ({ activate, later }: AnswerPorts) => ({
  Activate(call: Message, bus: Replier) {
    bus.reply(call);
    later(activate);
  },
  SecondaryActivate: done,
  ContextMenu: done,
  Scroll: done,
  ProvideXdgActivationToken: done,
});

function menuAnswers({ menu, opening, later }: AnswerPorts): Record<string, Answer> {
  /** Whether the menu has the item. */
  function event(id: Value, kind: Value): boolean {
    const item = menu.item(numberFrom(id));
    if (item?.click && kind === 'clicked') later(item.click);
    return item !== undefined;
  }

  return {
    GetLayout(call, bus) {
      const [parent, depth, names] = call.body;
      const layout = menu.layout(numberFrom(parent), numberFrom(depth), textsFrom(names));
      if (layout) bus.reply(call, 'u(ia{sv}av)', [menu.revision(), layout]);
      else bus.fail(call, INVALID, `no item ${parent}`);
    },
    GetGroupProperties(call, bus) {
      const [ids, names] = call.body;
      bus.reply(call, 'a(ia{sv})', [menu.group(numbersFrom(ids), textsFrom(names))]);
    },
    GetProperty(call, bus) {
      const [id, name] = call.body;
      answerProperty(call, bus, menu.item(numberFrom(id))?.properties.get(String(name)));
    },
    Event(call, bus) {
      const [id, kind] = call.body;
      if (event(id, kind)) bus.reply(call);
      else bus.fail(call, INVALID, `no item ${id}`);
    },
    EventGroup(call, bus) {
      const [events] = call.body;
      const unknown = (isList(events) ? events.filter(isList) : []).filter(([id, kind]) => !event(id, kind));
      bus.reply(call, 'ai', [unknown.map(([id]) => id)]);
    },
    // What `opening` changes is told by signals before the answer, so the host has nothing to ask for anew.
    AboutToShow(call, bus) {
      if (call.body[0] === 0) opening();
      bus.reply(call, 'b', [false]);
    },
    AboutToShowGroup(call, bus) {
      if (numbersFrom(call.body[0]).includes(0)) opening();
      const missing = numbersFrom(call.body[0]).filter((id) => !menu.has(id));
      bus.reply(call, 'aiai', [[], missing]);
    },
  };
}

function propertyAnswers({ facts }: AnswerPorts): Record<string, Answer> {
  function propertiesAt({ path, body: [iface] }: Message): ReadonlyMap<string, Variant> | undefined {
    if (path === ITEM_PATH && (iface === ITEM || iface === '')) return itemProperties(facts());
    return path === MENU_PATH && (iface === MENU || iface === '') ? MENU_PROPERTIES : undefined;
  }
  return {
    GetAll(call, bus) {
      const properties = propertiesAt(call);
      if (properties) bus.reply(call, 'a{sv}', [[...properties]]);
      else bus.fail(call, INVALID, 'no such interface here');
    },
    Get: (call, bus) => answerProperty(call, bus, propertiesAt(call)?.get(String(call.body[1]))),
  };
}

function answerProperty(call: Message, bus: Replier, value: Variant | undefined): void {
  if (value) bus.reply(call, 'v', [value]);
  else bus.fail(call, INVALID, 'no such property');
}

const text = (value: string): Variant => ({ sig: 's', value });
const pictures = (value: readonly Pixmap[]): Variant => ({ sig: 'a(iiay)', value });

const MENU_PROPERTIES: ReadonlyMap<string, Variant> = new Map([
  ['Version', { sig: 'u', value: 3 }],
  ['TextDirection', text('ltr')],
  ['Status', text('normal')],
  ['IconThemePath', { sig: 'as', value: [] }],
]);

const itemProperties = (item: ItemFacts): ReadonlyMap<string, Variant> =>
  new Map<string, Variant>([
    ['Category', text('ApplicationStatus')],
    ['Id', text(item.id)],
    ['Title', text(item.title)],
    ['Status', text('Active')],
    ['WindowId', { sig: 'u', value: 0 }],
    ['IconThemePath', text('')],
    ['Menu', { sig: 'o', value: MENU_PATH }],
    ['ItemIsMenu', { sig: 'b', value: false }],
    ['IconName', text('')],
    ['IconPixmap', pictures(item.icon)],
    ['OverlayIconName', text('')],
    ['OverlayIconPixmap', pictures([])],
    ['AttentionIconName', text('')],
    ['AttentionIconPixmap', pictures([])],
    ['AttentionMovieName', text('')],
    ['ToolTip', { sig: '(sa(iiay)ss)', value: ['', [], item.toolTip, ''] }],
  ]);
