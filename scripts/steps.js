import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/**
 * Runs a command line in the project's folder. Returns whether it succeeded.
 * @param {string} commandLine
 */
export function run(commandLine) {
  // On Windows, npm and npx are batch files, which only a shell can start.
  const { status } = spawnSync(commandLine, { cwd: root, stdio: 'inherit', shell: true });
  return status === 0;
}

/** Installs the packages if they are missing or older than the lock file. Exits if Node.js is too old for them. */
export function installPackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Quavelle needs Node.js 20.19 or later, and this is ${process.versions.node}.`);
    process.exit(1);
  }
  const installed = `${root}node_modules/.package-lock.json`;
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(`${root}package-lock.json`).mtimeMs)
    return;
  process.env.PLAYWRIGHT_SKIP_BROWSER_DOWNLOAD = '1';
  if (!run('npm ci --no-audit --no-fund')) process.exit(1);
}

/** Compiles the DSP module, which the page, the tests and the build all load. */
export function buildDsp() {
  if (!run('npx asc --config dsp/asconfig.json --target release')) process.exit(1);
}
