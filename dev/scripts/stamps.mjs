// Remembers in .cache what was set up and built, so that the next start has nothing to do.
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../..');
const folder = path.join(root, '.cache/stamps');
const digest = (state) => createHash('sha256').update(state).digest('hex');

export function isCurrent(name, state) {
  try {
    return readFileSync(path.join(folder, name), 'utf8') === digest(state);
  } catch {
    return false;
  }
}

export function remember(name, state) {
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, name), digest(state));
}
