import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';

const APP = path.resolve('app');

/** The folder or file directly below `app` that it belongs to. */
const partOf = (file: string) => path.relative(APP, file).split(path.sep)[0]?.replace(/\.ts$/, '') ?? '';

/** What each part of the program imports, types included. */
function readImports(): Map<string, Set<string>> {
  const imports = new Map<string, Set<string>>();
  for (const file of readdirSync(APP, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.ts') || /(\.test|testing)\.ts$/.test(file)) continue;
    const from = path.join(APP, file);
    const text = readFileSync(from, 'utf8');
    const found = imports.get(partOf(from)) ?? new Set();
    for (const [, target = ''] of text.matchAll(/(?:from |import\()'(\.[^']*)'/g)) {
      const to = partOf(path.resolve(path.dirname(from), target));
      if (to !== partOf(from)) found.add(to);
    }
    imports.set(partOf(from), found);
  }
  return imports;
}

/** Whoever changes one part of a circle has to know all of it. */
it('the parts of the program import each other one way only', () => {
  const imports = readImports();
  expect(imports.get('dictation')).toContain('insertion');
  for (;;) {
    // Those that need nothing that is left.
    const free = [...imports].filter(([, needed]) => ![...needed].some((part) => imports.has(part)));
    if (free.length === 0) break;
    for (const [part] of free) imports.delete(part);
  }
  expect(Object.fromEntries([...imports].map(([part, needed]) => [part, [...needed]]))).toEqual({});
});
