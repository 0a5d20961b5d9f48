import type { Background } from '../core/background';
import { mouseButtonFromAccel } from '../core/constants';
import { AUDIENCES, WRITTEN_TONES } from '../shared/choices';
import type { Settings } from '../shared/settings';
import type { MenuItem } from '../shell/contract';
import type { TextKey } from '../texts';

const CLIP_PLACES = 6;
const CLIP_LABEL_LENGTH = 40;

export interface TrayChoice {
  id: string;
  label: string;
}

/** What the account offers; empty while nothing is known. */
export interface TrayLists {
  roles: readonly TrayChoice[];
  models: readonly TrayChoice[];
}

type Saved = 'defaultTone' | 'defaultAudience' | 'defaultRole' | 'privateByDefault' | 'showOverlay';

export interface TrayMenuPorts {
  background: Background;
  t(key: TextKey): string;
  settings(): Settings;
  session: { token(): string | null };
  recording(): boolean;
  /** Newest first. */
  clips(): readonly { text: string }[];
  saveOne<Key extends Saved>(key: Key, value: Settings[Key]): void;
  copy(text: string): void;
  /** Writes the clipboard's history, or removes it from the disk in private mode. */
  persistClipboard(): void;
  toggleRecording(): unknown;
  showMainWindow(): void;
  /** Shows the main window at one of its sections. */
  openTab(tab: string): void;
  applyPillVisibility(): void;
  signOut(): unknown;
  quit(): void;
}

/** A choice's id holds its name, so a new check mark changes two items and not the list. */
export function trayPickMenu(
  name: string,
  choices: readonly TrayChoice[],
  current: string | null,
  pick: (id: string) => void,
): MenuItem[] {
  return choices.map(({ id, label }) => ({
    id: `${name}:${id || 'none'}`,
    label,
    type: 'radio',
    checked: id === current,
    click: () => pick(id),
  }));
}

const separator: MenuItem = { type: 'separator' };

/**
 * The whole menu, from memory alone. What is not there now is hidden and not left out: a desktop shows a known item
 * again at once, and takes a new one in slowly.
 */
export function trayTemplate(ports: TrayMenuPorts, lists: TrayLists, pickModel: (id: string) => void): MenuItem[] {
  const { t, settings, saveOne } = ports;
  const { privateByDefault, showOverlay } = settings();
  const clips = clipPlaces(ports);
  const hasClips = clips.some((place) => place.visible);
  return [
    { id: 'open', label: t('trayOpen'), click: ports.showMainWindow },
    dictateItem(ports),
    separator,
    ...choiceItems(ports, lists),
    modelItem(ports, lists, pickModel),
    {
      id: 'private',
      label: t('menuPrivate'),
      type: 'checkbox',
      checked: privateByDefault === true,
      click() {
        saveOne('privateByDefault', settings().privateByDefault !== true);
        // What was copied before must not stay on the disk until something else is copied.
        ports.persistClipboard();
      },
    },
    separator,
    { id: 'clips', label: t('clipLabel'), visible: hasClips, submenu: clips },
    { ...separator, visible: hasClips },
    { id: 'sections', label: t('traySections'), submenu: sectionItems(ports) },
    {
      id: 'pill',
      label: t('setPill'),
      type: 'checkbox',
      checked: showOverlay !== false,
      click() {
        saveOne('showOverlay', settings().showOverlay === false);
        ports.applyPillVisibility();
      },
    },
    separator,
    { id: 'quit', label: t('setQuit'), accelerator: 'CommandOrControl+Q', click: ports.quit },
  ];
}

/** When the whole menu can't be built: the tray may be the only way in and out. */
export const shortestMenu = ({ t, showMainWindow, quit }: TrayMenuPorts): MenuItem[] => [
  { id: 'open', label: t('trayOpen'), click: showMainWindow },
  separator,
  { id: 'quit', label: t('setQuit'), click: quit },
];

/** Differs when the menu reads or acts differently: a clip's label is only the start of what it copies. */
export function traySignature(template: readonly MenuItem[], ports: Pick<TrayMenuPorts, 'clips'>, lists: TrayLists) {
  const clips = ports.clips().slice(0, CLIP_PLACES);
  const ids = (choices: readonly TrayChoice[]) => choices.map((choice) => choice.id);
  return JSON.stringify([template, clips.map((clip) => clip.text), ids(lists.roles), ids(lists.models)]);
}

function dictateItem({ t, settings, recording, toggleRecording, background }: TrayMenuPorts): MenuItem {
  const shortcut = settings().globalShortcut;
  // Anything else makes some desktops refuse the whole menu.
  const isKeys = /^[ -~]+$/.test(shortcut) && mouseButtonFromAccel(shortcut) === null;
  return {
    id: 'dictate',
    label: t(recording() ? 'trayStop' : 'trayDictate'),
    ...(isKeys && { accelerator: shortcut }),
    click: () => background('dictation from the tray failed', toggleRecording),
  };
}

function choiceItems({ t, settings, saveOne }: TrayMenuPorts, { roles }: TrayLists): MenuItem[] {
  const { defaultTone, defaultAudience, defaultRole } = settings();
  const tones = WRITTEN_TONES.map((id) => ({ id, label: t(`tone_${id}`) }));
  const audiences = AUDIENCES.map((id) => ({ id, label: t(`aud_${id}`) }));
  const allRoles = [{ id: '', label: t('role_none') }, ...roles];
  return [
    {
      id: 'tone',
      label: t('resultToneLabel'),
      submenu: trayPickMenu('tone', tones, defaultTone || 'none', (id) => saveOne('defaultTone', id)),
    },
    {
      id: 'audience',
      label: t('resultAudienceLabel'),
      submenu: trayPickMenu('audience', audiences, defaultAudience || 'none', (id) => saveOne('defaultAudience', id)),
    },
    {
      id: 'role',
      label: t('resultRoleLabel'),
      submenu: trayPickMenu('role', allRoles, defaultRole || '', (id) => saveOne('defaultRole', id)),
    },
  ];
}

function modelItem({ t }: TrayMenuPorts, { models }: TrayLists, pick: (id: string) => void): MenuItem {
  const label = t('modelLabel');
  const nothing: MenuItem = { id: 'model:none', label, visible: false };
  const submenu = models.length > 0 ? trayPickMenu('model', models, null, pick) : [nothing];
  return { id: 'model', label, visible: models.length > 0, submenu };
}

function clipLabel(text: string): string {
  const line = text.replaceAll('\0', '').replace(/\s+/g, ' ').trim();
  return Array.from(line).slice(0, CLIP_LABEL_LENGTH).join('');
}

function clipPlaces({ t, clips, copy }: TrayMenuPorts): MenuItem[] {
  const filled = clips()
    .slice(0, CLIP_PLACES)
    .map(({ text }) => ({ text, label: clipLabel(text) }))
    .filter(({ label }) => label);
  return Array.from({ length: CLIP_PLACES }, (_, place): MenuItem => {
    const clip = filled[place];
    const id = `clip:${place}`;
    return clip
      ? { id, label: clip.label, visible: true, click: () => copy(clip.text) }
      : { id, label: t('clipLabel'), visible: false };
  });
}

const SECTIONS: readonly (readonly [tab: string, label: TextKey] | null)[] = [
  ['dictate', 'navHome'],
  ['history', 'navHistory'],
  ['words', 'navWords'],
  ['you', 'navVoice'],
  ['stats', 'navInsights'],
  null,
  ['notes', 'menuNotes'],
  ['settings', 'menuSettings'],
];

/** Signing out lies one level down, away from quitting: without a keyring a slip costs the whole sign-in. */
function sectionItems({ t, openTab, session, signOut, background }: TrayMenuPorts): MenuItem[] {
  const sections = SECTIONS.map((section): MenuItem => {
    if (!section) return separator;
    const [tab, label] = section;
    return { id: `go:${tab}`, label: t(label), click: () => openTab(tab) };
  });
  if (!session.token()) return sections;
  const leave = () => background('signing out from the tray failed', signOut);
  return [...sections, separator, { id: 'signout', label: t('signOut'), click: leave }];
}
