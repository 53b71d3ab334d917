import { readFileSync, rmSync } from 'node:fs';
import { buildDsp, installPackages, root, run } from './steps.js';

installPackages();
const { installTools } = await import('./tools.js');
try {
  installTools();
} catch (error) {
  console.log(`${error}\n0 passed, 1 failed`);
  process.exit(1);
}

let passed = 0;
let failed = 0;

/**
 * Counts a check as passed or failed.
 * @param {string} name
 * @param {boolean} succeeded
 */
function check(name, succeeded) {
  if (succeeded) return void passed++;
  failed++;
  console.log(`${name} failed`);
}

/**
 * Adds the results in the report of a test runner. Without a report, the runner counts as one failure.
 * @param {string} name
 * @param {boolean} succeeded
 * @param {(report: any) => [passed: number, failed: number]} count
 */
function addReport(name, succeeded, count) {
  try {
    const report = JSON.parse(readFileSync(`${root}test-results/${name}.json`, 'utf8'));
    const [good, bad] = count(report);
    passed += good;
    failed += bad;
    if (!succeeded && bad === 0) check(name, false);
  } catch {
    check(name, false);
  }
}

// Tests with real audio, storage and GPUs can fail on a busy machine. The reporters list the ones that were retried.
process.env.TEST_RETRIES = '2';

rmSync(`${root}test-results`, { recursive: true, force: true });
buildDsp();
check('Lint and format', run('npx biome check --error-on-warnings'));
check('Types', run('npx tsc'));

const reporters = '--reporter=default --reporter=json --reporter=./scripts/retried-tests.js';
const unitSucceeded = run(`npx vitest run ${reporters} --outputFile.json=test-results/unit.json`);
addReport('unit', unitSucceeded, (report) => [report.numPassedTests, report.numFailedTests]);

check('Build', run('npx vite build --logLevel warn'));
const journeysSucceeded = run('npx playwright test');
addReport('journeys', journeysSucceeded, ({ stats }) => [stats.expected + stats.flaky, stats.unexpected]);

console.log(`${passed} passed, ${failed} failed`);
process.exit(failed > 0 ? 1 : 0);
