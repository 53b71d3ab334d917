import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Programs that the tests use, with their system packages. */
const toolPackages = { flac: 'flac', ffmpeg: 'ffmpeg', sox: 'sox', opusinfo: 'opus-tools' };

/** The programs for tests in other browsers, with their system packages. */
const otherBrowsers = {
  Firefox: { 'firefox-esr': 'firefox-esr', pulseaudio: 'pulseaudio' },
  WebKit: { WebKitWebDriver: 'webkit2gtk-driver', gjs: 'gjs', Xvfb: 'xvfb', pulseaudio: 'pulseaudio' },
};

/** Additional packages without a program. WebKit needs the first two for AAC. */
const libraries = {
  Firefox: [],
  WebKit: ['gstreamer1.0-libav', 'gstreamer1.0-plugins-bad', 'gir1.2-webkit2-4.1'],
};

const browserNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** Where browsers are on systems that don't add them to PATH. */
const browserPaths = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  `${process.env.ProgramFiles}\\Google\\Chrome\\Application\\chrome.exe`,
  `${process.env.LOCALAPPDATA}\\Google\\Chrome\\Application\\chrome.exe`,
  `${process.env['ProgramFiles(x86)']}\\Microsoft\\Edge\\Application\\msedge.exe`,
];

/**
 * Flags that enable audio output and a simulated microphone without user interaction, and disable background requests.
 */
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
 * Returns the path of a program, or undefined if it isn't installed.
 * @param {string} name
 */
export function findTool(name) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const fileName = process.platform === 'win32' ? `${name}.exe` : name;
  return folders.map((folder) => join(folder, fileName)).find(isExecutable);
}

/** The browser for the tests: `CHROMIUM` when it is set, else the first one that is installed. */
export function findChromium() {
  return process.env.CHROMIUM ?? browserNames.map(findTool).find(Boolean) ?? browserPaths.find(isExecutable);
}

/**
 * Returns the packages that are missing for tests in another browser.
 * @param {keyof typeof otherBrowsers} browser
 */
export function missingPackages(browser) {
  const programs = Object.entries(otherBrowsers[browser]).filter(([tool]) => !findTool(tool));
  return [...programs.map(([, name]) => name), ...libraries[browser].filter((name) => !hasPackage(name))];
}

/**
 * Whether a system package is installed. True if the system doesn't use dpkg.
 * @param {string} name
 */
function hasPackage(name) {
  return spawnSync('dpkg', ['--status', name]).status !== 1;
}

/** Installs missing system packages if this user has the right to. Prints which tests are skipped without them. */
export function installTools() {
  const missing = Object.entries(toolPackages).filter(([tool]) => !findTool(tool));
  const needed = missing.map(([, name]) => name);
  if (!findChromium()) needed.push('chromium');
  const browsers = /** @type {(keyof typeof otherBrowsers)[]} */ (Object.keys(otherBrowsers));
  // In separate groups, since a system may only lack the packages of one browser.
  install([needed, ...browsers.map(missingPackages)].filter((names) => names.length > 0));
  if (!findChromium()) {
    throw new Error('The tests need Chromium: install it, or set CHROMIUM to the path of its program.');
  }
  for (const [tool, name] of missing) {
    if (!findTool(tool)) console.log(`Tests that check files with ${tool} are left out: install ${name}.`);
  }
  for (const browser of browsers) {
    const names = missingPackages(browser);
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
