import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

/** Whatever the unit tests leave behind lies in one folder, which goes with the run. */
export default function setup(): () => void {
  const folder = mkdtempSync(path.join(tmpdir(), 'murvo-tests-'));
  // Some start programs as an ordinary user.
  chmodSync(folder, 0o711);
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true });
}
