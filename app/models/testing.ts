import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import esbuild from 'esbuild';
import { afterAll, beforeAll } from 'vitest';

/** The real host of the models, built for this test file. It lies where it finds the libraries. */
export function buildModelHost(): string {
  const script = path.resolve(`.cache/model-host-${process.pid}.js`);
  beforeAll(() =>
    esbuild.build({
      entryPoints: [path.join(__dirname, 'hosts/model-host.host.ts')],
      bundle: true,
      platform: 'node',
      format: 'esm',
      outfile: script,
    }),
  );
  afterAll(() => rmSync(script));
  return script;
}

/** Writes the files of a model; gives their paths. */
export function writeFiles<Name extends string>(folder: string, files: Record<Name, Buffer>): Record<Name, string> {
  mkdirSync(folder, { recursive: true });
  const paths: Partial<Record<Name, string>> = {};
  for (const name of Object.keys(files) as Name[]) {
    paths[name] = path.join(folder, name);
    writeFileSync(path.join(folder, name), files[name]);
  }
  return paths as Record<Name, string>;
}
