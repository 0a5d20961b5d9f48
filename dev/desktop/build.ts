import { copyFileSync, cpSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Session } from './session';

export interface Build {
  node: string;
  main: string;
}

/** Every module that the program itself may load; the lock file marks the others. */
function runtimeModules(): string[] {
  const lock: { packages: Record<string, { dev?: boolean }> } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  return Object.keys(lock.packages).filter((name) => name && !lock.packages[name]?.dev && existsSync(name));
}

/** The built program. When the ordinary user can't read the folder of this checkout, a copy that belongs to them. */
export async function findBuild(session: Session): Promise<Build> {
  const build = { node: process.execPath, main: path.resolve('dist/main.js') };
  if (!existsSync(build.main)) throw new Error('Murvo is not built: run "npm run build" first.');
  const may = (access: string, file: string) =>
    session.run('test', [access, file]).then(
      () => true,
      () => false,
    );
  const copy = path.join(session.folder, 'program');
  if (!(await may('-x', build.node))) {
    session.makeFolder('program');
    build.node = path.join(copy, 'node');
    copyFileSync(process.execPath, build.node);
  }
  if (!(await may('-r', build.main))) {
    session.makeFolder('program');
    build.main = path.join(copy, 'dist/main.js');
    for (const name of ['package.json', 'dist', ...runtimeModules()]) {
      cpSync(name, path.join(copy, name), { recursive: true });
    }
  }
  if (existsSync(copy)) session.giveToUser(copy);
  return build;
}
