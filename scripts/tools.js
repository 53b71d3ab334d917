import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Programs the tests use, and the system package that brings each. */
const packages = { flac: 'flac', ffmpeg: 'ffmpeg', sox: 'sox', opusinfo: 'opus-tools' };

const browserNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** Flags under which sound and a microphone work without a person, and nothing is looked up outside. */
export const chromiumFlags = [
  '--autoplay-policy=no-user-gesture-required',
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--no-first-run',
];

/**
 * A program's path, or undefined where this machine has none.
 * @param {string} name
 */
export function findTool(name) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

/** The browser for the tests: `CHROMIUM` when it is set, else the first one on PATH. */
export function findChromium() {
  return process.env.CHROMIUM ?? browserNames.map(findTool).find(Boolean);
}

/** Installs what is missing from the system's packages, where this user may. Says what it cannot have. */
export function installTools() {
  const missing = Object.entries(packages).filter(([tool]) => !findTool(tool));
  const wanted = missing.map(([, name]) => name);
  if (!findChromium()) wanted.push('chromium');
  if (wanted.length === 0) return;
  if (process.getuid?.() === 0 && findTool('apt-get')) {
    console.log(`Installing ${wanted.join(', ')} for the tests...`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    spawnSync('apt-get', ['update'], { stdio: 'ignore', env });
    spawnSync('apt-get', ['install', '-y', '--no-install-recommends', ...wanted], { stdio: 'ignore', env });
  }
  if (!findChromium()) {
    throw new Error('The tests need Chromium: install it, or set CHROMIUM to the path of its program.');
  }
  for (const [tool, name] of missing) {
    if (!findTool(tool)) console.log(`Tests that check files with ${tool} are left out: install ${name}.`);
  }
}

/** @param {string} path */
function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
