/** What this computer lets Murvo do; pushed to the main window when it changes. */
export interface EnvironmentReport {
  /** "x11", "wayland" or "unknown" on Linux, "quartz" on macOS, "dwm" on Windows. */
  session: string;
  hasXtest?: boolean;
  hasXdotool?: boolean;
  hasYdotool?: boolean;
  /** Linux: begins a recording, or ends it, by a shortcut of the system's own. */
  toggleCommand?: string;
  /** Some way of putting text into another application works now. */
  canPaste: boolean;
  nativeInput?: boolean;
  /** Wayland without the global listener: the person has to join the "input" group. */
  needsInputGroup: boolean;
  /** The toggle shortcut can be held system-wide. */
  hotkeyReliable: boolean;
  globalKeysActive: boolean;
  mouseButtonsActive: boolean;
  /** The trigger held now: the wanted one, a fallback, a mouse button, or none. */
  hotkeyActive: string | null;
  hotkeyWanted: string | null;
  /** Another program holds the wanted shortcut. */
  hotkeyConflict: boolean;
  secureStorage: boolean;
  grantRequired: boolean;
  grantGranted: boolean;
}
