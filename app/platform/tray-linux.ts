import { reasonOf } from '../core/errors';
import type { MenuItem } from '../shell/contract';
import { BUS, type Bus, connect } from './dbus-lite';
import type { Message, Value } from './dbus-lite-wire';
import { createAnswers } from './tray-linux-answers';
import { type IconImage, type Pixmap, pixmaps } from './tray-linux-icon';
import { ITEM, ITEM_PATH, MENU, MENU_PATH } from './tray-linux-interfaces';
import { menuModel } from './tray-linux-menu';

export interface TrayItemOptions {
  id?: string;
  title?: string;
  log?: (line: string) => void;
  /** A click on the icon itself. */
  onActivate?: () => void;
  /** The menu is about to be shown. */
  onOpen?: () => void;
  /** The session bus; the environment's own when left out. */
  address?: string;
}

/** A tray icon with its menu, served to whatever tray host the desktop has. */
export interface TrayItem {
  /**
   * True once the desktop's tray has taken the icon. False while there is none: the item then waits on the bus and goes
   * up when a tray appears, unless it is destroyed.
   */
  start(): Promise<boolean>;
  setMenu(template: readonly MenuItem[]): void;
  setIcon(images: readonly IconImage[]): void;
  setToolTip(text: string): void;
  destroy(): void;
  alive(): boolean;
  /** The name on the bus, empty before the start. */
  name(): string;
  /** How many menu items there are, at all levels. */
  items(): number;
}

const WATCHER = 'org.kde.StatusNotifierWatcher';
const DO_NOT_QUEUE = 4;
const [PRIMARY_OWNER, ALREADY_OWNER] = [1, 4];
const TRAY_HOST_CHANGES = [
  `type='signal',sender='${BUS.destination}',interface='${BUS.iface}'`,
  `member='NameOwnerChanged',arg0='${WATCHER}'`,
].join(',');

/** `MURVO_TRAY=shell` keeps the icon off the bus. */
export function wanted(env: NodeJS.ProcessEnv = process.env, platform: string = process.platform): boolean {
  return platform === 'linux' && env.MURVO_TRAY !== 'shell' && Boolean(env.DBUS_SESSION_BUS_ADDRESS);
}

/** Their panel has a place for icons, though at login it may come up after this program. */
export const panelHasTray = (desktop = process.env.XDG_CURRENT_DESKTOP ?? ''): boolean =>
  /KDE|XFCE|MATE|LXQt|LXDE|Cinnamon|Budgie|Deepin/i.test(desktop);

export function createTrayItem(options: TrayItemOptions = {}): TrayItem {
  const { id = 'murvo', title = 'Murvo', log = () => {}, onActivate = () => {}, onOpen = () => {}, address } = options;
  const menu = menuModel();
  let icon: Pixmap[] = [];
  let toolTip = title;
  let bus: Bus | undefined;
  let busName = '';
  let announced = false;
  let up = false;
  let destroyed = false;

  const answer = createAnswers({
    menu,
    facts: () => ({ id, title, toolTip, icon }),
    activate: onActivate,
    opening: onOpen,
    later: (action) =>
      setImmediate(() => {
        try {
          action();
        } catch (error) {
          log(`tray: a menu item failed: ${reasonOf(error)}`);
        }
      }),
  });

  function tell(path: string, iface: string, member: string, signature = '', body: Value[] = []): void {
    if (announced) bus?.signal({ path, iface, member, signature, body });
  }

  async function takeName(on: Bus): Promise<string> {
    const own = `${ITEM}-${process.pid}-1`;
    const [answered] = await on.call({ ...BUS, member: 'RequestName', signature: 'su', body: [own, DO_NOT_QUEUE] });
    return answered === PRIMARY_OWNER || answered === ALREADY_OWNER ? own : on.name;
  }

  async function register(on: Bus): Promise<void> {
    const host = { destination: WATCHER, path: '/StatusNotifierWatcher', iface: WATCHER };
    try {
      await on.call({ ...host, member: 'RegisterStatusNotifierItem', signature: 's', body: [busName] });
      up = !destroyed;
    } finally {
      // Also after a failure: a host too busy to answer in time shows the icon all the same, and must hear of changes.
      announced = true;
    }
  }

  function onSignal(on: Bus, { sender, member, body: [name, , owner] }: Message): void {
    if (sender !== BUS.destination || member !== 'NameOwnerChanged' || name !== WATCHER || !owner) return;
    register(on).then(
      () => log("tray: registered again with the desktop's tray"),
      () => {},
    );
  }

  function onClose(): void {
    if (up) log('tray: the session bus went away; the icon is gone until Murvo starts again');
    up = false;
  }

  async function join(): Promise<Bus> {
    const joined = await connect(address === undefined ? {} : { address });
    bus = joined;
    joined.onCall = (call) => answer(call, joined);
    joined.onSignal = (signal) => onSignal(joined, signal);
    joined.onClose = onClose;
    if (destroyed) joined.close();
    busName = await takeName(joined);
    await joined.match(TRAY_HOST_CHANGES);
    return joined;
  }

  function destroy(): void {
    destroyed = true;
    up = false;
    bus?.close();
    bus = undefined;
  }

  return {
    async start() {
      if (destroyed) return false;
      let joined: Bus | undefined;
      try {
        joined = await join();
        await register(joined);
      } catch (error) {
        if (!destroyed) log(`tray: the desktop's tray could not be reached (${reasonOf(error)})`);
        // With a bus to wait on, a tray may still come: at login the panel is often the later one.
        if (!joined) destroy();
      }
      return up;
    },
    setMenu(template) {
      const { updated, removed, layout } = menu.set(template);
      if (updated.length > 0 || removed.length > 0) {
        tell(MENU_PATH, MENU, 'ItemsPropertiesUpdated', 'a(ia{sv})a(ias)', [updated, removed]);
      }
      if (layout) tell(MENU_PATH, MENU, 'LayoutUpdated', 'ui', [menu.revision(), 0]);
    },
    setIcon(images) {
      icon = pixmaps(images);
      tell(ITEM_PATH, ITEM, 'NewIcon');
    },
    setToolTip(text) {
      toolTip = text || title;
      tell(ITEM_PATH, ITEM, 'NewToolTip');
    },
    destroy,
    alive: () => up,
    name: () => busName,
    items: () => menu.count(),
  };
}
