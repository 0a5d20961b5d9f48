import type { MenuItem, Menus, Picture, Tray, Trays } from './contract';
import { createEmitter } from './events';
import type { Host } from './host';

/** Menus as data for the host, and what to do when it tells that an item was chosen. */
function createMenuBook(host: Host) {
  const clicks = new Map<number, () => void>();
  let last = 0;
  host.on('menu-click', ({ item }) => clicks.get(Number(item))?.());

  function write(template: readonly MenuItem[], page: number[]): object[] {
    return template.map(({ click, submenu, role: _, ...item }) => {
      last += 1;
      page.push(last);
      if (click) clicks.set(last, click);
      return { ...item, item: last, ...(submenu ? { submenu: write(submenu, page) } : {}) };
    });
  }

  return {
    /** `tear` forgets the actions of a menu that has gone. */
    write(template: readonly MenuItem[]) {
      const page: number[] = [];
      const items = write(template, page);
      return {
        items,
        tear() {
          for (const item of page) clicks.delete(item);
        },
      };
    },
  };
}

type Book = ReturnType<typeof createMenuBook>;

function createMenus(host: Host, book: Book): Menus {
  return {
    async popup(window, template, at) {
      const { items, tear } = book.write(template);
      // A host that dies takes its menu along.
      await host.ask({ do: 'popUpMenu', owner: window.id, items, at }).catch(() => {});
      tear();
    },
    setApplicationMenu() {},
  };
}

const pngs = (picture: Picture): string[] =>
  ([1, 2] as const).map((scale) => Buffer.from(picture.png(scale)).toString('base64'));

function createTrays(host: Host, book: Book, failed: (error: unknown) => void) {
  const trays = new Map<number, { click(): void; renew(): void }>();
  let available = false;
  let last = 0;
  host.on('tray-click', ({ tray }) => trays.get(Number(tray))?.click());

  function create(first: Picture): Tray {
    if (!available) throw new Error('this desktop shows no tray icons');
    last += 1;
    const id = last;
    const events = createEmitter<{ click: undefined }>(failed);
    let picture = first;
    let toolTip = '';
    let menu = book.write([]);
    const send = (details: object) => {
      if (trays.has(id)) host.send({ do: 'setTray', tray: id, ...details });
    };
    const renew = () => send({ pictures: pngs(picture), toolTip, items: menu.items });
    trays.set(id, { click: () => events.emit('click', undefined), renew });
    renew();
    return {
      setImage(next) {
        picture = next;
        send({ pictures: pngs(picture) });
      },
      setToolTip(text) {
        toolTip = text;
        send({ toolTip });
      },
      setMenu(template) {
        const old = menu;
        menu = book.write(template);
        send({ items: menu.items });
        old.tear();
      },
      on: events.on,
      isDestroyed: () => !trays.has(id),
      destroy() {
        if (trays.delete(id)) host.send({ do: 'removeTray', tray: id });
        menu.tear();
      },
    };
  }

  return {
    create,
    setAvailable(now: boolean) {
      available = now;
    },
    /** For a host that has just come up. */
    renew() {
      for (const tray of trays.values()) tray.renew();
    },
  } satisfies Trays & Record<string, unknown>;
}

export function createMenusAndTrays(host: Host, failed: (error: unknown) => void) {
  const book = createMenuBook(host);
  return { menus: createMenus(host, book), trays: createTrays(host, book, failed) };
}
