import { createHash, createPublicKey, verify } from 'node:crypto';
import {
  createWriteStream,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { isRecord } from '../core/records';
import type { PlatformAdapter } from '../platform/contract';
import { joinUrl } from '../service/api-request';

export interface UpdateServiceOptions {
  /** The folder on the web that tells of new versions, and holds them. */
  feed: string;
  /** Ed25519, as base64 of its usual form. Nothing that this key has not signed is ever unpacked. */
  publicKey: string;
  /** Of the running program. */
  version: string;
  userData: string;
  /** Where the running program lies. */
  runsFrom: string;
  run: PlatformAdapter['run'];
}

export interface Release {
  version: string;
  file: string;
  size: number;
  sha256: string;
}

export type UpdateService = ReturnType<typeof createUpdateService>;

const SYSTEM = `${process.platform}-${process.arch}`;
const FEED_WITHIN_MS = 30_000;
const UNPACK_WITHIN_MS = 120_000;
const START_WITHIN_MS = 30_000;
/** Where a package keeps the program. */
const PROGRAM_IN_PACKAGE = 'usr/lib/murvo';

export function isNewer(version: string, than: string): boolean {
  const parts = (text: string) => text.split('.').map(Number);
  const old = parts(than);
  const different = parts(version).findIndex((part, index) => part !== (old[index] ?? 0));
  return different >= 0 && (parts(version)[different] ?? 0) > (old[different] ?? 0);
}

/** The feed is a text, as it was signed, and its signature. */
function readFeed(feed: unknown, publicKey: string): Release {
  if (!isRecord(feed) || typeof feed.signed !== 'string') throw new Error('the feed is none');
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' });
  const signature = Buffer.from(String(feed.signature), 'base64');
  if (!verify(null, Buffer.from(feed.signed), key, signature)) throw new Error('the feed has a wrong signature');
  const { system, version, file, size, sha256 } = JSON.parse(feed.signed);
  if (system !== SYSTEM || !/^\d+(\.\d+)*$/.test(version)) throw new Error('the feed is for another system');
  return { version, file, size, sha256 };
}

/** Many people keep their settings folder elsewhere, behind a link. */
const realPath = (folder: string) => (existsSync(folder) ? realpathSync(folder) : folder);

const versionIn = (folder: string): string | null => {
  const file = path.join(folder, 'version');
  return existsSync(file) ? readFileSync(file, 'utf8').trim() : null;
};

/**
 * Keeps the program up to date without the system's administrator: a newer version is unpacked into the person's own
 * folder, and the package's launcher starts the newest one that it finds. One that fails at its first start is left
 * alone from then on, and the version before it comes back.
 */
export function createUpdateService(options: UpdateServiceOptions) {
  const { feed, publicKey, version, userData, runsFrom, run } = options;
  if (!publicKey) throw new Error('this build knows no key to check a new version with');
  if (process.platform !== 'linux') throw new Error('there are no packages for this system');
  const versions = path.join(userData, 'versions');
  const folder = path.join(userData, 'update');
  const archive = path.join(folder, 'package.deb');
  const unpacked = path.join(folder, 'unpacked');
  const next = path.join(folder, 'next');
  const remove = (...trees: string[]) =>
    Promise.all(trees.map((tree) => rm(tree, { recursive: true, force: true }))).then(() => {});

  /** The launcher has started it, and it did not come up. */
  const hasFailed = (place: string) => existsSync(path.join(place, 'tried')) && !existsSync(path.join(place, 'works'));

  async function fetchPackage({ file, size, sha256 }: Release): Promise<void> {
    const answer = await fetch(joinUrl(feed, `/${file}`));
    if (!answer.ok || !answer.body) throw new Error(`${file}: HTTP ${answer.status}`);
    const digest = createHash('sha256');
    let received = 0;
    await pipeline(
      Readable.fromWeb(answer.body),
      async function* measured(pieces: AsyncIterable<Uint8Array>) {
        for await (const piece of pieces) {
          received += piece.length;
          if (received > size) throw new Error(`${file} is larger than what was signed`);
          digest.update(piece);
          yield piece;
        }
      },
      createWriteStream(archive, { mode: 0o600 }),
    );
    if (received !== size || digest.digest('hex') !== sha256) throw new Error(`${file} is not what was signed`);
  }

  async function unpack(): Promise<void> {
    const { ok, error } = await run('dpkg-deb', ['--extract', archive, unpacked], { timeoutMs: UNPACK_WITHIN_MS });
    if (!ok) throw new Error(`the package can't be unpacked: ${error}`);
  }

  /** A newer version may want libraries that only the system's package manager can bring. */
  async function runsHere(tree: string): Promise<boolean> {
    const start = (file: string, ...parameters: string[]) =>
      run(path.join(tree, file), parameters, { timeoutMs: START_WITHIN_MS });
    // Without its orders the window host ends at once, with this status. A missing library ends it earlier.
    const { error } = await start('dist/shell-host');
    const hostStarts = error?.endsWith('ended with status 2') === true;
    return hostStarts && (await start('murvo', path.join(tree, 'dist/main.js'), '--load-only')).ok;
  }

  return {
    /** Null: this is the newest version. */
    async find(): Promise<Release | null> {
      const answer = await fetch(joinUrl(feed, `/${SYSTEM}.json`), { signal: AbortSignal.timeout(FEED_WITHIN_MS) });
      if (!answer.ok) throw new Error(`the feed answered HTTP ${answer.status}`);
      const release = readFeed(await answer.json(), publicKey);
      return isNewer(release.version, version) ? release : null;
    },

    /** False: it can't run here, so a person has to install its package. */
    async download(release: Release): Promise<boolean> {
      if (hasFailed(path.join(versions, release.version))) return false;
      if (versionIn(next) === release.version) return true;
      await remove(archive, unpacked);
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      try {
        await fetchPackage(release);
        await unpack();
        const tree = path.join(unpacked, PROGRAM_IN_PACKAGE);
        if (versionIn(tree) !== release.version) throw new Error('the package holds another version');
        if (!(await runsHere(tree))) return false;
        await remove(next);
        renameSync(tree, next);
        return true;
      } finally {
        await remove(archive, unpacked);
      }
    },

    /** Nothing but renaming: it is done at once, or not at all. */
    install(): void {
      const place = path.join(versions, readFileSync(path.join(next, 'version'), 'utf8').trim());
      mkdirSync(versions, { recursive: true, mode: 0o700 });
      rmSync(place, { recursive: true, force: true });
      renameSync(next, place);
    },

    /** This version works: it needs none of those before it any more. */
    async cameUp(): Promise<void> {
      const names = existsSync(versions) ? readdirSync(versions) : [];
      const places = names.map((name) => path.join(versions, name));
      const own = places.find((place) => realPath(place) === realPath(runsFrom));
      // At once: a quit that follows must not make it a version that failed.
      if (own) writeFileSync(path.join(own, 'works'), '');
      await remove(...places.filter((place) => place !== own && !isNewer(path.basename(place), version)));
    },
  };
}
