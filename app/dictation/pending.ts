import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { quietly } from '../core/background';
import { makePrivateFolder, replaceFileSync, syncFile } from '../core/files';
import { isRecord } from '../core/records';

/** What is written beside a recording. Other fields are kept as they are. */
export interface KeptRecording {
  /** The choices that it was to be sent with. */
  readonly opts: Readonly<Record<string, unknown>>;
  /** When it was spoken; 0 when unknown. */
  readonly recordedAt: number;
  /** Tries that got no answer. */
  readonly attempts: number;
  /** The service may have it already, so it goes out at the person's word only. */
  readonly forPerson: boolean;
  /** Whose words these are; see `ownerOf`. Recordings of older versions do not say. */
  readonly owner?: string;
}

/** The page's own recording, or the samples that this computer was to hear. */
export type KeptKind = 'webm' | 'pcm';

export interface KeptEntry {
  readonly id: string;
  readonly kind: KeptKind;
  readonly meta: KeptRecording;
}

const KINDS: readonly KeptKind[] = ['webm', 'pcm'];
const KEEP_FOR_MS = 7 * 24 * 3_600_000;
/** More than somebody says on a long way without a connection. */
const KEEP_AT_MOST = 200;
/** Three rounds of four pauses. Past that, this run sends a recording at the person's word only. */
export const AUTO_TRIES_MAX = 12;

const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

const readMeta = (stored: Record<string, unknown>): KeptRecording => ({
  opts: isRecord(stored.opts) ? stored.opts : {},
  recordedAt: number(stored.recordedAt),
  attempts: number(stored.attempts),
  forPerson: stored.forPerson === true,
  ...(typeof stored.owner === 'string' && { owner: stored.owner }),
});

/** Recordings on disk until the service has answered. Nothing here throws: a full disk must not stop a dictation. */
export class PendingStore {
  constructor(
    private readonly folder: string,
    private readonly clock: () => number = Date.now,
    private readonly most = KEEP_AT_MOST,
  ) {}

  /** Gives the id, or none when the disk would not take it. */
  keep(recording: Uint8Array, meta: Readonly<Record<string, unknown>>, kind: KeptKind = 'webm'): string | null {
    const id = `${this.clock()}-${Math.random().toString(36).slice(2, 8)}`;
    try {
      makePrivateFolder(this.folder);
      this.replace(this.file(id, kind), recording);
      this.write(id, { ...meta, recordedAt: meta.recordedAt ?? this.clock(), attempts: 0 });
    } catch {
      this.forget(id);
      return null;
    }
    this.prune();
    return id;
  }

  /** Of one that is still being spoken. */
  add(id: string, piece: Uint8Array): void {
    try {
      appendFileSync(this.file(id, 'webm'), piece);
    } catch {
      // The whole recording comes at its end.
    }
  }

  /** Oldest first. Half a pair is nothing to send. */
  list(): KeptEntry[] {
    return this.names()
      .filter((name) => name.endsWith('.json'))
      .map((name) => name.slice(0, -'.json'.length))
      .flatMap((id) => {
        const stored = this.stored(id);
        const kind = this.kindOf(id);
        return stored && kind ? [{ id, kind, meta: readMeta(stored) }] : [];
      })
      .sort((one, other) => one.meta.recordedAt - other.meta.recordedAt);
  }

  read(id: string): Buffer | null {
    try {
      const recording = readFileSync(this.file(id, this.kindOf(id) ?? 'webm'));
      // A power cut right after it was written.
      return recording.length > 0 ? recording : null;
    } catch {
      return null;
    }
  }

  /** Counts a try that got no answer. */
  bump(id: string): void {
    this.change(id, ({ attempts }) => ({ attempts: number(attempts) + 1, lastTriedAt: this.clock() }));
  }

  /** It stays until the person asks for it to be sent. */
  leaveToPerson(id: string): void {
    this.change(id, () => ({ forPerson: true }));
  }

  /** For want of a session. False: that was so before, and the answer is final. */
  refuse(id: string): boolean {
    const isFirst = this.stored(id)?.refused !== true;
    if (isFirst) this.change(id, () => ({ refused: true }));
    return isFirst;
  }

  forget(id: string): void {
    for (const kind of KINDS) this.remove(`${id}.${kind}`);
    this.remove(`${id}.json`);
  }

  /** Gives the ids of those that were too old or too many. */
  prune(): string[] {
    const all = this.list();
    const oldest = this.clock() - KEEP_FOR_MS;
    // A program that was killed while it wrote leaves half a file.
    for (const name of this.names()) if (name.endsWith('.new')) this.remove(name);
    const dropped = all.filter(({ meta }, index) => index < all.length - this.most || meta.recordedAt < oldest);
    for (const { id } of dropped) this.forget(id);
    return dropped.map(({ id }) => id);
  }

  private kindOf(id: string): KeptKind | undefined {
    return KINDS.find((kind) => existsSync(this.file(id, kind)));
  }

  private file(id: string, kind: KeptKind | 'json'): string {
    return path.join(this.folder, `${id}.${kind}`);
  }

  private remove(name: string): void {
    try {
      rmSync(path.join(this.folder, name), { force: true });
    } catch {
      // Nobody could do anything about it.
    }
  }

  private names(): string[] {
    try {
      return readdirSync(this.folder);
    } catch {
      return [];
    }
  }

  private stored(id: string): Record<string, unknown> | null {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.file(id, 'json'), 'utf8'));
      return isRecord(stored) ? stored : null;
    } catch {
      return null;
    }
  }

  private write(id: string, stored: Record<string, unknown>): void {
    this.replace(this.file(id, 'json'), JSON.stringify(stored));
  }

  /** In place at once, should the program die; and soon on the disk, should the power fail. */
  private replace(file: string, data: string | Uint8Array): void {
    replaceFileSync(file, data, 0o600);
    quietly(() => syncFile(file));
  }

  private change(id: string, changed: (stored: Record<string, unknown>) => Record<string, unknown>): void {
    const stored = this.stored(id);
    if (!stored) return;
    try {
      this.write(id, { ...stored, ...changed(stored) });
    } catch {
      // Only advice on when to send it.
    }
  }
}
