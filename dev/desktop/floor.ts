// The least that a program of this kind takes: the same window host with two empty pages, and Node.js with nothing to do.
import path from 'node:path';
import { createHost } from '../../app/shell/host';

const folder = process.argv[2];
const host = createHost({
  program: path.join(import.meta.dirname, '../shell-host'),
  settings: { pages: folder, data: folder, schemes: [] },
  logger: console,
});
const size = { width: 1180, height: 860 };
const looks = { url: 'murvo-app://app/empty.html', transparent: true, isolatedScript: '', pageScript: '' };
host.start();
await host.ready;
host.send({ do: 'create', window: 1, options: { ...looks, ...size } });
host.send({ do: 'create', window: 2, options: { ...looks, overlay: true, width: 960, height: 500 } });
host.on('loaded', ({ window }) => {
  host.send({ do: 'show', window });
  console.log('shown');
});
