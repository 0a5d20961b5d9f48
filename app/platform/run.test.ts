import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { hasBinary, run } from './run';

afterEach(() => vi.unstubAllEnvs());

describe('hasBinary', () => {
  it('finds only executable files, and never in the current folder', () => {
    const folder = mkdtempSync(join(tmpdir(), 'run-'));
    writeFileSync(join(folder, 'tool'), '');
    chmodSync(join(folder, 'tool'), 0o755);
    writeFileSync(join(folder, 'notes'), '', { mode: 0o644 });
    mkdirSync(join(folder, 'folder'));

    vi.stubEnv('PATH', `:/nowhere::${folder}:`);
    expect(['tool', 'notes', 'folder', 'package.json'].map(hasBinary)).toEqual([true, false, false, false]);
    rmSync(folder, { recursive: true });
  });
});

describe('run', () => {
  it('hands arguments over unchanged and collects both outputs', async () => {
    const result = await run('sh', ['-c', 'printf %s "$1"; printf oops >&2; exit 3', 'sh', '$HOME "ü" *']);
    expect(result).toMatchObject({ ok: false, stdout: '$HOME "ü" *', stderr: 'oops' });
    expect(result.error).toContain('3');
  });

  it('feeds the input, also to a program that does not read it', async () => {
    expect(await run('cat', [], { input: 'naïve' })).toEqual({ ok: true, stdout: 'naïve', stderr: '', error: null });
    expect((await run('true', [], { input: 'x'.repeat(1_000_000) })).ok).toBe(true);
  });

  it('answers a failure for what cannot be started', async () => {
    for (const [cmd, args] of [
      ['no-such-program', []],
      ['true', ['x'.repeat(3_000_000)]],
    ] as const) {
      const result = await run(cmd, args);
      expect(result).toMatchObject({ ok: false, stdout: '', stderr: '' });
      expect(result.error).toBeTruthy();
    }
  });

  it('stops a program at the time-out', async () => {
    const { stdout, ok, error } = await run('sh', ['-c', 'echo $$; exec sleep 30'], { timeoutMs: 300 });
    expect({ ok, error }).toEqual({ ok: false, error: 'sh timed out' });
    await vi.waitFor(() => expect(() => process.kill(Number(stdout), 0)).toThrow());
  });

  it('does not wait for a grandchild that keeps the pipes open', async () => {
    const started = Date.now();
    const result = await run('sh', ['-c', 'sleep 3 & echo done']);
    expect(result).toMatchObject({ ok: true, stdout: 'done\n' });
    expect(Date.now() - started).toBeLessThan(2000);
  });
});
