// Starts Murvo against the small service, or shows it on a virtual desktop where there is no real one.
import { command, prepare } from './prepare.mjs';
import { runNode } from './run.mjs';
import { startService } from './service.mjs';

command(async () => {
  const display = process.platform !== 'linux' || Boolean(process.env.DISPLAY);
  await prepare({ desktop: !display });
  if (!display) {
    console.log('There is no display here, so Murvo shows itself on a virtual one.');
    return runNode('dist/dev/demonstration.js').ended;
  }
  const service = await startService();
  const murvo = runNode('dist/main.js', { parameters: process.argv.slice(2) });
  // Control-C reaches the program too; it quits in its own order.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => murvo.child.kill('SIGTERM'));
  const code = await murvo.ended;
  await service.end();
  return code;
});
