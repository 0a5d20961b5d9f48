// Runs every check and test, and ends with "N passed, N failed".
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { command, prepare } from './prepare.mjs';
import { root } from './stamps.mjs';

function run(tool, parameters) {
  const child = spawn(path.join(root, 'node_modules/.bin', tool), parameters, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: process.stdout.isTTY ? process.env : { ...process.env, NO_COLOR: '1' },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  return new Promise((resolve) => {
    child.once('close', (code) => resolve({ code, output }));
  });
}

async function check(tool, parameters) {
  const { code, output } = await run(tool, parameters);
  return { passed: 0, failed: code === 0 ? 0 : 1, skipped: 0, output };
}

/** The runner lists every passing file first; what failed begins with a ruled heading. */
function whatFailed(output) {
  const heading = output.search(/^.*⎯.* (Failed|Unhandled) /m);
  return heading < 0 ? output : output.slice(heading);
}

/** The figures come from the runner's own report. */
async function tests(project) {
  const report = path.join(root, `.cache/results/${project}.json`);
  rmSync(report, { force: true });
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const { code, output } = await run('vitest', ['run', '--project', project, ...reporters]);
  const result = { passed: 0, failed: 0, skipped: 0, output: whatFailed(output) };
  if (existsSync(report)) {
    const told = JSON.parse(readFileSync(report, 'utf8'));
    // A file that could not be loaded has no tests to fail.
    const broken = told.testResults.filter((file) => file.status === 'failed' && file.assertionResults.length === 0);
    result.passed = told.numPassedTests;
    result.failed = told.numFailedTests + broken.length;
    result.skipped = told.numPendingTests + told.numTodoTests;
  }
  // Whatever else went wrong stands in the runner's output.
  if (code !== 0) result.failed ||= 1;
  return result;
}

const total = { passed: 0, failed: 0, skipped: 0 };

async function step(name, work) {
  const started = Date.now();
  const result = await work;
  for (const kind of Object.keys(total)) total[kind] += result[kind];
  const seconds = ((Date.now() - started) / 1000).toFixed(1);
  const figures = result.passed + result.failed > 1 ? ` (${result.passed} passed, ${result.failed} failed)` : '';
  console.log(`${result.failed ? 'FAILED' : 'ok'}  ${name}, ${seconds} s${figures}`);
  if (result.failed) console.log(`\n${result.output.trim()}\n`);
}

command(async () => {
  await prepare({ desktop: true });
  await Promise.all([
    step('types', check('tsc', ['-b'])),
    step('lint', check('biome', ['check', '--error-on-warnings', '.'])),
    step('unit tests', tests('unit')),
  ]);
  await step('tests with real libraries and sound', tests('real'));
  // Alone, because they measure how quickly the program reacts.
  await step('end-to-end tests', tests('e2e'));
  const { passed, failed, skipped } = total;
  console.log(`${passed} passed, ${failed} failed${skipped ? `, ${skipped} skipped` : ''}`);
  return failed ? 1 : 0;
});
