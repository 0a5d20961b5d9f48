/*
 * Carries out on the main window what the page's title bar and panels ask: minimising, maximising,
 * putting away, and making it taller or wider for a while. `grownFrom` and `wideFrom` remember the
 * size before the change, and the opposite request restores it and clears them. While there is no
 * window, or it is maximised, the size is left alone and the memory is kept. The reports at the
 * end pass the page's signals to the main window.
 */
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { Displays, Shell, ShellWindow } from '../shell/contract';
import { between } from './clean';

export interface WindowPorts {
  displays: Pick<Displays, 'matching'>;
  /** Only on macOS. */
  mac: Shell['mac'];
  mainWindow: {
    window(): ShellWindow | null;
    putAway(): void;
  };
}

type WindowChannels =
  | 'window-minimize'
  | 'window-toggle-maximise'
  | 'window-titlebar-dblclick'
  | 'window-grow'
  | 'window-ungrow'
  | 'window-wide'
  | 'window-close';

const GROW_MOST = 900;
const GROW_LEAST = 8;
const WIDE = 1180;
/**
 * Used twice: as the width left free on the screen, and as the gain that widening must exceed.
 */
const WIDE_MARGIN = 40;

const DONE = { ok: true } as const;

/** What the title bar and the panels that the page draws do to the real window. */
export function windowHandlers({ displays, mac, mainWindow }: WindowPorts): Pick<RequestHandlers, WindowChannels> {
  /** What the window was before it was made larger for the page. */
  let grownFrom: number | null = null;
  let wideFrom: { width: number; x: number } | null = null;

  // Taken off its object and called without it, so the port's function must not rely on `this`.
  const { window } = mainWindow;
  const sizable = () => {
    const made = window();
    return made?.isMaximised() ? null : made;
  };
  const workAreaOf = (made: ShellWindow) => displays.matching(made.bounds()).workArea;

  function toggleMaximise(made: ShellWindow | null): void {
    if (made?.isMaximised()) made.restore();
    else made?.maximise();
  }

  function grow(extra: number): boolean {
    const made = sizable();
    if (!made) return false;
    const { y, height } = made.bounds();
    // With the area ending at 1000 and the window at y 100 and 700 high, 200 remain below: asked
    // for 500, it grows by 200. A window that hangs over the edge gives a negative number, which
    // the least growth also turns away.
    const area = workAreaOf(made);
    // Whole points: the desktop takes no others.
    const growth = Math.min(between(0, Math.round(extra) || 0, GROW_MOST), area.y + area.height - y - height);
    if (growth < GROW_LEAST) return false;
    // Set by the first growth only, so several in a row are undone in one step.
    grownFrom ??= height;
    made.setBounds({ height: height + growth });
    return true;
  }

  function widen(made: ShellWindow): boolean {
    // Asked again while wide, it must not go on: the wide size would replace the one to come back
    // to.
    if (wideFrom) return true;
    const { x, width } = made.bounds();
    const area = workAreaOf(made);
    const wide = Math.min(WIDE, area.width - WIDE_MARGIN);
    if (wide <= width + WIDE_MARGIN) return false;
    wideFrom = { width, x };
    // Moves left only as far as the right edge requires, and never beyond the area's left edge.
    made.setBounds({ x: Math.max(area.x, Math.min(x, area.x + area.width - wide)), width: wide });
    return true;
  }

  function narrow(made: ShellWindow): boolean {
    if (!wideFrom) return false;
    // Only x and width are set, so a height changed meanwhile stays.
    made.setBounds(wideFrom);
    wideFrom = null;
    return true;
  }

  return {
    'window-minimize': () => {
      window()?.minimise();
      return DONE;
    },
    'window-toggle-maximise': () => toggleMaximise(window()),
    'window-titlebar-dblclick': () => {
      const made = window();
      if (!mac || !made) return { ok: false };
      const action = titleBarAction(mac);
      // Both spellings are accepted. An action that is neither this nor one for doing nothing, an
      // empty one included, toggles maximising.
      if (/minimi[sz]e/i.test(action)) made.minimise();
      else if (!/^(none|do ?nothing)$/i.test(action)) toggleMaximise(made);
      return { ok: true, action: action || 'Maximize' };
    },
    'window-grow': ({ extra }) => grow(Number(extra)),
    'window-ungrow': () => {
      const made = sizable();
      if (!made || grownFrom === null) return;
      // Made lower by hand meanwhile, it stays so.
      if (made.bounds().height > grownFrom) made.setBounds({ height: grownFrom });
      // Forgotten even when nothing was lowered; otherwise a later enlargement by hand would be
      // taken back.
      grownFrom = null;
    },
    'window-wide': ({ on }) => {
      const made = sizable();
      if (!made) return false;
      // Only a real `true` widens; whatever else the page sends narrows.
      return on === true ? widen(made) : narrow(made);
    },
    'window-close': () => {
      mainWindow.putAway();
      return DONE;
    },
  };
}

type Reports = Pick<OneWayHandlers, 'window-drawn' | 'caret-is-here'>;

export const windowReports = (mainWindow: { drawn(): void; caretIsHere(isHere: boolean): void }): Reports => ({
  'window-drawn': mainWindow.drawn,
  'caret-is-here': (isHere) => mainWindow.caretIsHere(isHere === true),
});

/** As chosen in the system's settings; empty when nothing was. */
function titleBarAction(mac: NonNullable<Shell['mac']>): string {
  // A setting that cannot be read counts as one that was not made.
  const read = (key: string) => {
    try {
      return mac.userDefault(key);
    } catch {
      return '';
    }
  };
  const chosen = read('AppleActionOnDoubleClick');
  if (chosen) return chosen;
  return ['1', 'true', 'yes'].includes(read('AppleMiniaturizeOnDoubleClick').toLowerCase()) ? 'Minimize' : '';
}
