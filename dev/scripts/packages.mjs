// The Debian and Ubuntu packages that Murvo needs, and their installation where this account may do that.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { isCurrent, remember } from './stamps.mjs';

const STATUS = '/var/lib/dpkg/status';

/** To build and pack the program and use it, with the small service that hears. */
const PROGRAM = [
  ['g++', 'dpkg-dev', 'qt6-webengine-dev', 'qt6-translations-l10n', 'libxcb1-dev', 'libxcb-shape0-dev'],
  ['libx11-6', 'libxtst6', 'libxt6', 'libxrandr2', 'xdotool', 'x11-utils', 'wmctrl', 'pulseaudio-utils'],
  ['squashfs-tools', 'patchelf', 'fuse3', 'libsquashfuse-dev', 'libfuse3-dev', 'libzstd-dev', 'libwayland-dev'],
  ['ca-certificates', 'ffmpeg', 'espeak-ng', 'pocketsphinx', 'pocketsphinx-en-us', 'fonts-noto-color-emoji'],
].flat();

/** For a desktop that nobody sees. */
const VIRTUAL_DESKTOP = [
  ['xvfb', 'x11-xkb-utils', 'openbox', 'picom', 'fonts-dejavu-core', 'dbus-daemon', 'dbus-bin', 'at-spi2-core'],
  ['gnome-keyring', 'mousepad', 'xterm', 'zenity', 'xclip', 'tmux', 'git', 'libglib2.0-bin'],
  ['pocketsphinx-testdata', 'sway', 'xwayland', 'foot', 'wtype', 'wl-clipboard'],
].flat();

/** Either of them will do; installing one beside the other can take the person's sound away. */
const SOUND_SERVERS = ['pulseaudio', 'pipewire-pulse'];
/** Where nothing is started by itself, as in a container, the tests get both. */
const ALL_SOUND_SERVERS = [...SOUND_SERVERS, 'wireplumber'];
const startsServices = existsSync('/run/systemd/system');

function installedPackages() {
  const query = ['-W', `-f=\${db:Status-Status} \${Package}, \${Provides}\\n`];
  const answer = spawnSync('dpkg-query', query, { encoding: 'utf8', maxBuffer: 64 * 1024 * 1024 });
  const lines = (answer.stdout ?? '').split('\n').filter((line) => line.startsWith('installed '));
  return new Set(
    lines.flatMap((line) =>
      line
        .slice('installed '.length)
        .split(/,\s*/)
        .map((name) => name.split(' ')[0]),
    ),
  );
}

function missingPackages(desktop) {
  const installed = installedPackages();
  const servers = startsServices ? [] : ALL_SOUND_SERVERS;
  const wanted = desktop ? [...PROGRAM, ...VIRTUAL_DESKTOP, ...servers] : PROGRAM;
  const missing = wanted.filter((name) => !installed.has(name));
  if (desktop && !SOUND_SERVERS.some((name) => installed.has(name))) missing.push(SOUND_SERVERS[0]);
  return missing;
}

function aptGet(...parameters) {
  const command = ['env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-o', 'DPkg::Lock::Timeout=300', ...parameters];
  const [program, ...rest] = process.getuid() === 0 ? command : ['sudo', '-n', ...command];
  const { status, stdout, stderr } = spawnSync(program, rest, { encoding: 'utf8', maxBuffer: 64 * 1024 * 1024 });
  if (status !== 0) console.error(stderr || stdout);
}

const mayInstall = () => process.getuid() === 0 || spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0;

/** Installs what is missing or tells what to install. */
export function installPackages({ desktop }) {
  const names = desktop ? [...PROGRAM, ...VIRTUAL_DESKTOP, ...ALL_SOUND_SERVERS] : PROGRAM;
  const stamp = desktop ? 'packages-desktop' : 'packages';
  const state = () => `${statSync(STATUS, { throwIfNoEntry: false })?.mtimeMs} ${names.join(' ')}`;
  if (isCurrent(stamp, state())) return;

  let missing = missingPackages(desktop);
  if (missing.length > 0 && mayInstall()) {
    console.log(`Installing system packages, which can take some minutes: ${missing.join(' ')}`);
    aptGet('update');
    // Never at the price of something else that this computer uses.
    aptGet('install', '--yes', '--no-install-recommends', '--no-remove', ...missing);
    missing = missingPackages(desktop);
  }
  if (missing.length > 0) {
    throw new Error(`Murvo needs these packages of Debian or Ubuntu. Install them, then run this again:

  sudo apt-get install --no-install-recommends ${missing.join(' ')}
`);
  }
  remember(stamp, state());
}
