import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Programs the tests use, and the system package that brings each. */
const packages = { flac: 'flac', ffmpeg: 'ffmpeg', sox: 'sox', opusinfo: 'opus-tools' };

/** What journeys through the other browsers need, and the system packages that bring it. */
const otherBrowsers = {
  Firefox: { 'firefox-esr': ['firefox-esr'], pulseaudio: ['pulseaudio'] },
  WebKit: {
    WebKitWebDriver: ['webkit2gtk-driver'],
    gjs: ['gjs', 'gir1.2-webkit2-4.1'],
    Xvfb: ['xvfb'],
    pulseaudio: ['pulseaudio'],
  },
};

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

/**
 * The packages that journeys through another browser still need.
 * @param {keyof typeof otherBrowsers} browser
 */
export function missingFor(browser) {
  return Object.entries(otherBrowsers[browser]).flatMap(([tool, names]) => (findTool(tool) ? [] : names));
}

/** Installs what is missing from the system's packages, where this user may. Says what it cannot have. */
export function installTools() {
  const missing = Object.entries(packages).filter(([tool]) => !findTool(tool));
  const wanted = missing.map(([, name]) => name);
  if (!findChromium()) wanted.push('chromium');
  const browsers = /** @type {(keyof typeof otherBrowsers)[]} */ (Object.keys(otherBrowsers));
  // One at a time: a system that lacks the package of one browser may have the other.
  install([wanted, ...browsers.map(missingFor)].filter((names) => names.length > 0));
  if (!findChromium()) {
    throw new Error('The tests need Chromium: install it, or set CHROMIUM to the path of its program.');
  }
  for (const [tool, name] of missing) {
    if (!findTool(tool)) console.log(`Tests that check files with ${tool} are left out: install ${name}.`);
  }
  for (const browser of browsers) {
    const names = missingFor(browser);
    if (names.length > 0)
      console.log(`Journeys through ${browser} are left out: install ${names.join(', ')}.`);
  }
}

/** @param {string[][]} groups */
function install(groups) {
  if (groups.length === 0 || process.getuid?.() !== 0 || !findTool('apt-get')) return;
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  spawnSync('apt-get', ['update'], { stdio: 'ignore', env });
  for (const names of groups) {
    console.log(`Installing ${names.join(', ')} for the tests...`);
    spawnSync('apt-get', ['install', '-y', '--no-install-recommends', ...names], { stdio: 'ignore', env });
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
