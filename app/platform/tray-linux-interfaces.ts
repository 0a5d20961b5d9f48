// What the tray item's objects tell about themselves when somebody introspects them.

export const ITEM_PATH = '/StatusNotifierItem';
export const MENU_PATH = '/MenuBar';
export const ITEM = 'org.kde.StatusNotifierItem';
export const MENU = 'com.canonical.dbusmenu';
export const PROPERTIES = 'org.freedesktop.DBus.Properties';
export const INTROSPECTABLE = 'org.freedesktop.DBus.Introspectable';
export const PEER = 'org.freedesktop.DBus.Peer';

/** Arguments are "name:type" with blanks between; a method has those going in and those coming back. */
interface Description {
  properties?: Readonly<Record<string, string>>;
  methods?: Readonly<Record<string, readonly [into: string, out: string]>>;
  signals?: Readonly<Record<string, string>>;
}

const PIXMAPS = 'a(iiay)';

const DESCRIPTIONS: Readonly<Record<string, Description>> = {
  [ITEM]: {
    properties: {
      ...{ Category: 's', Id: 's', Title: 's', Status: 's', WindowId: 'u', IconThemePath: 's', Menu: 'o' },
      ...{ ItemIsMenu: 'b', IconName: 's', IconPixmap: PIXMAPS, OverlayIconName: 's', OverlayIconPixmap: PIXMAPS },
      ...{ AttentionIconName: 's', AttentionIconPixmap: PIXMAPS, AttentionMovieName: 's', ToolTip: `(s${PIXMAPS}ss)` },
    },
    methods: {
      ContextMenu: ['x:i y:i', ''],
      Activate: ['x:i y:i', ''],
      SecondaryActivate: ['x:i y:i', ''],
      Scroll: ['delta:i orientation:s', ''],
      ProvideXdgActivationToken: ['token:s', ''],
    },
    signals: {
      ...{ NewTitle: '', NewIcon: '', NewAttentionIcon: '', NewOverlayIcon: '', NewToolTip: '' },
      NewStatus: 'status:s',
    },
  },
  [MENU]: {
    properties: { Version: 'u', TextDirection: 's', Status: 's', IconThemePath: 'as' },
    methods: {
      GetLayout: ['parentId:i recursionDepth:i propertyNames:as', 'revision:u layout:(ia{sv}av)'],
      GetGroupProperties: ['ids:ai propertyNames:as', 'properties:a(ia{sv})'],
      GetProperty: ['id:i name:s', 'value:v'],
      Event: ['id:i eventId:s data:v timestamp:u', ''],
      EventGroup: ['events:a(isvu)', 'idErrors:ai'],
      AboutToShow: ['id:i', 'needUpdate:b'],
      AboutToShowGroup: ['ids:ai', 'updatesNeeded:ai idErrors:ai'],
    },
    signals: {
      ItemsPropertiesUpdated: 'updatedProps:a(ia{sv}) removedProps:a(ias)',
      LayoutUpdated: 'revision:u parent:i',
      ItemActivationRequested: 'id:i timestamp:u',
    },
  },
  [PROPERTIES]: {
    methods: { Get: ['interface:s name:s', 'value:v'], GetAll: ['interface:s', 'values:a{sv}'] },
    signals: { PropertiesChanged: 'interface:s changed:a{sv} invalidated:as' },
  },
  [INTROSPECTABLE]: { methods: { Introspect: ['', 'xml:s'] } },
  [PEER]: { methods: { Ping: ['', ''], GetMachineId: ['', 'id:s'] } },
};

const DOCTYPE =
  '<!DOCTYPE node PUBLIC "-//freedesktop//DTD D-BUS Object Introspection 1.0//EN" ' +
  '"http://www.freedesktop.org/standards/dbus/1.0/introspect.dtd">\n';

function argumentsXml(list: string, direction = ''): string {
  return list
    .split(' ')
    .filter(Boolean)
    .map((entry) => {
      const [name, type] = entry.split(':');
      return `<arg name="${name}" type="${type}"${direction && ` direction="${direction}"`}/>`;
    })
    .join('');
}

function interfaceXml(name: string): string {
  const { properties = {}, methods = {}, signals = {} } = DESCRIPTIONS[name] ?? {};
  return [
    `<interface name="${name}">`,
    ...Object.entries(properties).map(([key, type]) => `<property name="${key}" type="${type}" access="read"/>`),
    ...Object.entries(methods).map(
      ([key, [into, out]]) => `<method name="${key}">${argumentsXml(into, 'in')}${argumentsXml(out, 'out')}</method>`,
    ),
    ...Object.entries(signals).map(([key, list]) => `<signal name="${key}">${argumentsXml(list)}</signal>`),
    '</interface>',
  ].join('');
}

/** None for a path where there is no object. */
export function introspection(path: string): string | undefined {
  const node = (content: string) => `${DOCTYPE}<node>${content}</node>`;
  const own = path === ITEM_PATH ? ITEM : path === MENU_PATH ? MENU : undefined;
  if (own) return node([own, PROPERTIES, INTROSPECTABLE, PEER].map(interfaceXml).join(''));
  if (path === '/') return node([ITEM_PATH, MENU_PATH].map((child) => `<node name="${child.slice(1)}"/>`).join(''));
  return undefined;
}
