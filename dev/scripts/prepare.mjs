// Brings a fresh clone to where Murvo can start. Plain Node.js: nothing is installed yet.
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { installPackages } from './packages.mjs';
import { isCurrent, remember, root } from './stamps.mjs';

const read = (file) => readFileSync(path.join(root, file), 'utf8');

function checkNode() {
  const { engines } = JSON.parse(read('package.json'));
  const [major, minor] = engines.node.match(/\d+/g).map(Number);
  const [ownMajor, ownMinor] = process.versions.node.split('.').map(Number);
  if (ownMajor > major || (ownMajor === major && ownMinor >= minor)) return;
  throw new Error(`Murvo needs Node.js ${major}.${minor} or later; this is ${process.version}.`);
}

/** npm keeps a list of what it has installed in the same form as the lock file. */
function modulesAreCurrent() {
  if (!existsSync(path.join(root, 'node_modules/.package-lock.json'))) return false;
  const installed = JSON.parse(read('node_modules/.package-lock.json')).packages;
  const wanted = Object.entries(JSON.parse(read('package-lock.json')).packages);
  return wanted.every(([name, { version, optional }]) => !name || optional || installed[name]?.version === version);
}

function installModules() {
  if (modulesAreCurrent()) return;
  console.log('Installing modules');
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 2, 2],
  });
  if (status !== 0) throw new Error('The modules could not be installed: see above.');
}

/** Names, sizes and times of everything that a build reads. */
function sourceState() {
  const folders = ['app', 'shell-host', 'dev/service', 'dev/desktop', 'dev/scripts'];
  const files = folders.flatMap((folder) =>
    readdirSync(path.join(root, folder), { recursive: true }).map((name) => path.join(folder, name)),
  );
  const stamps = ['package.json', 'package-lock.json', ...files].sort().map((file) => {
    const { size, mtimeMs } = statSync(path.join(root, file));
    return `${file} ${size} ${mtimeMs}`;
  });
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('MURVO_BUILD_'));
  return [...settings.map(String).sort(), ...stamps].join('\n');
}

async function build() {
  // The program looks for the small service where it will listen.
  process.env.MURVO_BUILD_API_BASE_URL ??= `http://127.0.0.1:${process.env.MURVO_SERVICE_PORT || 8787}`;
  const state = sourceState();
  if (existsSync(path.join(root, 'dist/shell-host')) && isCurrent('build', state)) return;
  console.log('Building Murvo');
  const [bundles, host] = await Promise.all([import('./build.mjs'), import('./build-host.mjs')]);
  await Promise.all([bundles.build(), host.buildHost()]);
  remember('build', state);
}

/** `desktop`: with what the virtual desktop needs. `built` false: the caller builds by itself. */
export async function prepare({ desktop = false, built = true } = {}) {
  process.chdir(root);
  checkNode();
  installPackages({ desktop });
  installModules();
  if (built) await build();
}

/** Runs a command of this folder; what it can't do is told in one sentence, not as a crash. */
export async function command(work) {
  try {
    process.exitCode = (await work()) ?? 0;
  } catch (failure) {
    console.error(failure.message);
    process.exitCode = 1;
  }
}
