import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Programs the tests use, and the system package that brings each. */
const packages = { flac: 'flac', ffmpeg: 'ffmpeg', sox: 'sox', opusinfo: 'opus-tools' };

/** The system packages that journeys through the other browsers need, by a program that each brings. */
const otherBrowsers = {
  Firefox: { 'firefox-esr': 'firefox-esr', pulseaudio: 'pulseaudio' },
  WebKit: { WebKitWebDriver: 'webkit2gtk-driver', gjs: 'gjs', Xvfb: 'xvfb', pulseaudio: 'pulseaudio' },
};

/** What they need besides, without a program of its own. WebKit reads and writes AAC only with the first two. */
const libraries = {
  Firefox: [],
  WebKit: ['gstreamer1.0-libav', 'gstreamer1.0-plugins-bad', 'gir1.2-webkit2-4.1'],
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
  const programs = Object.entries(otherBrowsers[browser]).filter(([tool]) => !findTool(tool));
  return [...programs.map(([, name]) => name), ...libraries[browser].filter((name) => !hasPackage(name))];
}

/**
 * Whether a system package is there. Where no Debian tells, it counts as there.
 * @param {string} name
 */
function hasPackage(name) {
  return spawnSync('dpkg', ['--status', name]).status !== 1;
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
