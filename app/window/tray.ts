import type { SessionKeeper } from '../account/session';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { TrayItem, TrayItemOptions } from '../platform/tray-linux';
import type { AccountState } from '../shared/account';
import type { ColourScheme, MenuItem, Picture, Tray, Trays } from '../shell/contract';
import { iconImages } from './tray-icon';
import {
  shortestMenu,
  type TrayChoice,
  type TrayLists,
  type TrayMenuPorts,
  traySignature,
  trayTemplate,
} from './tray-menu';

/** An empty list of roles is an answer too: a menu that finds none asks again only after this long. */
const LISTS_AGAIN_MS = 10 * 60_000;
/** A busy desktop puts a new icon's menu together in its idle moments, so the icon waits for the start to be over. */
const AFTER_FIRST_STATE_MS = 1200;
const AT_THE_LATEST_MS = 8000;
/** Counted from the first look for it. A window that opens by itself at every login would be a nuisance. */
const TRAY_COMES_WITHIN_MS = 15_000;

export interface TrayPorts extends TrayMenuPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  icon(): Picture;
  colours: Pick<ColourScheme, 'onChange'>;
  /** The icon that this program serves itself; left out where the desktop has no use for it. */
  createItem?: ((options: TrayItemOptions) => TrayItem) | undefined;
  /** A tray that is not there yet will most likely come. */
  trayComes: boolean;
  /** The desktop shell's own tray, where it has one. */
  trays?: Trays | undefined;
  session: Pick<SessionKeeper, 'token' | 'email'>;
  getRoles(): Promise<ListReply>;
  getModels(): Promise<ListReply>;
  setModel(id: string): Promise<unknown>;
  /** The main window stayed hidden, so without a tray nothing could bring it up. */
  startedAtLogin(): boolean;
}

export type ListReply = { ok: true; body: unknown } | { ok: false; status?: number; message?: string };
type AnyTray = Omit<Tray, 'on'>;

const NO_LISTS: TrayLists = { roles: [], models: [] };

export type TrayIcon = ReturnType<typeof createTray>;

/** The program's permanent handle: often its only visible part, and the only way to quit while its window is hidden. */
export function createTray(ports: TrayPorts) {
  const { logger, session, background } = ports;
  let tray: AnyTray | null = null;
  let own = false;
  let lists = NO_LISTS;
  /** Whose lists these are; undefined after a read that failed. */
  let listsOf: string | null | undefined;
  let listsAt = 0;
  let reads = 0;
  let shown = '';
  let state: AccountState | undefined;
  /** Starts the own icon, once. */
  let begin: (() => void) | null = null;

  const template = (): MenuItem[] => trayTemplate(ports, lists, pickModel);

  function refresh(): void {
    if (!tray || tray.isDestroyed()) return;
    try {
      const menu = template();
      const signature = traySignature(menu, ports, lists);
      if (signature === shown) return;
      tray.setMenu(menu);
      shown = signature;
    } catch (failure) {
      logger.warn(`tray menu rebuild failed: ${reasonOf(failure)}`);
      shown = '';
      try {
        tray.setMenu(shortestMenu(ports));
      } catch (again) {
        logger.warn(`tray fallback menu failed: ${reasonOf(again)}`);
      }
    }
  }

  async function refreshLists(): Promise<void> {
    reads += 1;
    const [read, email] = [reads, session.email()];
    listsAt = performance.now();
    const [roles, models] = await Promise.all([ports.getRoles(), ports.getModels()]);
    // Answers for somebody who has left, or older than a later question.
    if (read !== reads || !session.token() || session.email() !== email) return;
    lists = { roles: choicesIn(roles, 'roles'), models: choicesIn(models, 'families') };
    listsOf = roles.ok && models.ok ? email : undefined;
    refresh();
  }

  const readLists = () => background('reading the lists of the tray failed', refreshLists);

  function pickModel(id: string): void {
    background('choosing a model from the tray failed', async () => {
      await ports.setModel(id);
      await refreshLists();
    });
  }

  function shellTray(): Tray | null {
    try {
      if (!ports.trays) throw new Error('this desktop has none');
      const made = ports.trays.create(ports.icon());
      made.setToolTip('Murvo');
      made.on('click', ports.showMainWindow);
      return made;
    } catch (failure) {
      logger.warn(`tray unavailable: ${reasonOf(failure)}`);
      return null;
    }
  }

  function use(made: AnyTray | null): void {
    tray = made;
    shown = '';
    refresh();
  }

  function withoutTray(): void {
    if (!ports.startedAtLogin()) return;
    logger.warn('started at login without a tray; showing the window instead');
    ports.showMainWindow();
  }

  function ownTray(createItem: (options: TrayItemOptions) => TrayItem): void {
    const item = createItem({ log: logger.info, onActivate: ports.showMainWindow, onOpen: refresh });
    let destroyed = false;
    const made: AnyTray = {
      setImage: (picture) => item.setIcon(iconImages(picture)),
      setToolTip: item.setToolTip,
      setMenu: item.setMenu,
      isDestroyed: () => destroyed,
      destroy() {
        destroyed = true;
        item.destroy();
      },
    };
    try {
      made.setImage(ports.icon());
    } catch (failure) {
      logger.warn(`tray: the icon's picture could not be read: ${reasonOf(failure)}`);
    }
    own = true;
    use(made);

    async function start(): Promise<void> {
      if (await item.start()) {
        logger.info("tray: Murvo's own icon is up (its menu keeps its items between clicks)");
        return;
      }
      if (tray !== made) return;
      const instead = shellTray();
      // Without another tray the item stays: it goes up when the desktop's panel comes later than this program.
      if (!instead) {
        setTimeout(() => item.alive() || withoutTray(), ports.trayComes ? TRAY_COMES_WITHIN_MS : 0);
        return;
      }
      made.destroy();
      own = false;
      use(instead);
    }
    const latest = setTimeout(() => begin?.(), AT_THE_LATEST_MS);
    begin = () => {
      begin = null;
      clearTimeout(latest);
      background('tray', start);
    };
  }

  return {
    refresh,
    refreshLists,
    /** Also the menu of the pill. */
    template,
    lists: () => lists,
    /** Its menu may change often: the desktop hears of single items. */
    isOwn: () => own,

    /** Once, when the windows stand. */
    create(): void {
      if (tray) return;
      if (ports.createItem) ownTray(ports.createItem);
      else use(shellTray());
      if (!tray) {
        withoutTray();
        return;
      }
      // The saved session is restored later in this same turn.
      setImmediate(readLists);
      ports.colours.onChange(() => {
        if (tray && !tray.isDestroyed()) tray.setImage(ports.icon());
      });
    },

    /** For a menu that found no roles. */
    refreshListsIfDue(): void {
      if (lists.roles.length === 0 && performance.now() - listsAt > LISTS_AGAIN_MS) readLists();
    },

    stateSet(next: AccountState): void {
      if (state === undefined) setTimeout(() => begin?.(), AFTER_FIRST_STATE_MS);
      const becameMain = next === 'main' && state !== 'main';
      state = next;
      if (becameMain && tray && listsOf !== session.email()) readLists();
    },

    /** The next person must not find this one's roles. */
    signedOut(): void {
      reads += 1;
      lists = NO_LISTS;
      listsOf = undefined;
      // Whoever comes next may be signed in already, at another service.
      state &&= 'auth';
      setImmediate(refresh);
    },
  };
}

/** The service's records; older ones have other names for the same things. */
export function choicesIn(reply: ListReply, field: string, labels = ['name', 'title']): TrayChoice[] {
  const list = reply.ok && isRecord(reply.body) ? reply.body[field] : undefined;
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap((entry) => {
    const text = (...names: string[]) => names.map((name) => entry[name]).find((value) => value && isText(value));
    const id = text('id', 'family');
    return isText(id) ? [{ id, label: String(text(...labels) ?? id) }] : [];
  });
}

const isText = (value: unknown): value is string => typeof value === 'string';
