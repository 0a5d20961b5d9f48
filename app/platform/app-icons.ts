import { createLinuxIcons, type IconFolders, iconFolders } from './app-icons-linux';
import { createMacIcons, type MacIconPorts, type WarmOptions } from './app-icons-mac';
import { MARKS } from './app-marks';
import { macWindowKind, windowKind } from './window-kinds';

/** Journal entries come from other computers too, whatever their system. */
const isTerminal = (key: string) => [windowKind(key), macWindowKind(key)].includes('terminal');

export interface AppIcons {
  /** A data URL for a window class, program name, bundle id or agent, in any letter case. */
  iconFor(cls: string): string | null;
  /** macOS: makes these icons ready for `iconFor`. Elsewhere there is nothing to wait for. */
  warmMac(ids: readonly string[], options?: WarmOptions): Promise<void>;
}

/** `mac` is there on macOS only. */
export function createAppIcons({ mac, folders }: { mac?: MacIconPorts; folders?: IconFolders } = {}): AppIcons {
  const macIcons = mac && createMacIcons(mac);
  const find = macIcons?.iconFor ?? createLinuxIcons(folders ?? iconFolders());

  return {
    iconFor(cls) {
      const key = cls.toLowerCase();
      if (!key) return null;
      if (key === 'claude-code') return MARKS.claudeCode;
      if (key === 'codex') return MARKS.codex;
      if (isTerminal(key)) return MARKS.terminal;
      return find(key);
    },
    warmMac: async (ids, options) => macIcons?.warm(ids, options),
  };
}
