import type { PlatformAdapter } from '../platform/contract';
import type { MenuItem, MenuRole, Menus } from '../shell/contract';

const items = (...roles: (MenuRole | 'separator')[]): MenuItem[] =>
  roles.map((role) => (role === 'separator' ? { type: 'separator' } : { role }));

/** macOS routes the editing keys of text fields through menu items; elsewhere there is no menu bar. */
export function buildMenu(menus: Menus, platform: PlatformAdapter['id']): void {
  if (platform !== 'darwin') {
    menus.setApplicationMenu(null);
    return;
  }
  menus.setApplicationMenu([
    { label: 'Murvo', submenu: items('about', 'separator', 'hide', 'hide-others', 'show-all', 'separator', 'quit') },
    { label: 'Edit', submenu: items('undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'select-all') },
    { label: 'Window', submenu: items('minimise', 'close') },
  ]);
}
