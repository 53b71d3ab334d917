import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { missingPackages } from '../../scripts/tools.js';
import { hasTools, runTool } from '../../src/files/formats/test-tools';
import { rampFile } from './files';
import { type Engine, OtherBrowser } from './other-browser';

let folder: string;
let browser: OtherBrowser | undefined;

test.beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quavelle-'));
});
test.afterEach(async () => {
  await browser?.kill();
  browser = undefined;
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function openWindow(engine: Engine, address: string): Promise<OtherBrowser> {
  browser = await OtherBrowser.start(engine, folder);
  await browser.open(address);
  return browser;
}

const waitForTitle = (browser: OtherBrowser, title: string) =>
  browser.waitFor((title) => document.title === `${title} - Quavelle`, title);

const waitForStatus = (browser: OtherBrowser, text: string) =>
  browser.waitFor((text) => document.querySelector('.status-bar')!.textContent!.includes(text), text);

async function openFile(browser: OtherBrowser, name: string, content: Uint8Array): Promise<void> {
  await browser.drop(name, content);
  await waitForTitle(browser, name);
}

async function runCommand(browser: OtherBrowser, name: string): Promise<void> {
  await browser.click('Search commands');
  for (const letter of name) await browser.press(letter);
  await browser.press('Enter');
}

/** Exports the open file and returns what the page offers as a download. */
async function exportFile(browser: OtherBrowser, format: string): Promise<Uint8Array<ArrayBuffer>> {
  await browser.run(() => {
    Object.assign(window, { offered: undefined });
    const createObjectURL = URL.createObjectURL;
    URL.createObjectURL = (file: Blob) => {
      if (file.size > 0 && !/script/.test(file.type)) Object.assign(window, { offered: file });
      return createObjectURL(file);
    };
    addEventListener('click', (event) => 'download' in event.target! && event.preventDefault(), true);
  });
  await browser.press('Control+Shift+E');
  await browser.select('Location:', 'This device (download)');
  await browser.select('Format:', format);
  // By key, since a second click within half a second in another dialog is ignored.
  await browser.press('Enter');
  const packed = await browser.waitFor(async () => {
    const { offered } = window as { offered?: Blob };
    if (!offered) return null;
    const reader = new FileReader();
    reader.readAsDataURL(offered);
    await new Promise((resolve) => reader.addEventListener('load', resolve));
    return String(reader.result).replace(/.*,/, '');
  });
  return new Uint8Array(Buffer.from(packed, 'base64'));
}

function lastSamples(file: Uint8Array<ArrayBuffer>, count: number): Float32Array {
  return new Float32Array(file.slice(-4 * count).buffer);
}

/** Decodes a file with ffmpeg. */
const decode = (file: Uint8Array<ArrayBuffer>) =>
  new Float32Array(runTool('ffmpeg', ['-i', 'IN', '-f', 'f32le', 'OUT'], file).buffer);

test('Firefox keeps the extension of a downloaded Opus file', async ({ baseURL }) => {
  test.skip(missingPackages('Firefox').length > 0, 'needs Firefox');
  const settings = { 'browser.download.folderList': 2, 'browser.download.dir': folder };
  browser = await OtherBrowser.start('Firefox', folder, settings);
  await browser.open(baseURL!);
  await openFile(browser, 'ramp.wav', rampFile().content);
  await browser.press('Control+Shift+E');
  await browser.select('Location:', 'This device (download)');
  await browser.select('Format:', 'Ogg Opus (*.opus)');
  await browser.press('Enter');
  await expect.poll(() => readdir(folder)).toContain('ramp.opus');
});

for (const engine of ['Firefox', 'WebKit'] as const) {
  test.describe(engine, () => {
    test.skip(missingPackages(engine).length > 0, `needs ${engine}`);
    test.setTimeout(120_000);

    test(`${engine} can play, edit, save and reopen a file`, async ({ baseURL }) => {
      const browser = await openWindow(engine, baseURL!);
      await openFile(browser, 'ramp.wav', rampFile().content);
      // Loops, so that playback doesn't end before a slow machine notices it.
      await browser.press('Control+l');
      await browser.press(' ');
      await browser.waitFor(
        () => document.querySelector('[aria-label="Playhead time"]')!.textContent !== '0:00.000',
      );
      await browser.press(' ');

      await runCommand(browser, 'Graphic Equalizer (10');
      const { x, y, width, height } = await browser.waitFor(() =>
        document.querySelector('.param-slider.vertical > input')?.getBoundingClientRect().toJSON(),
      );
      const pointAt = (share: number) => [x + width / 2, y + height * share] as const;
      await browser.drag(pointAt(0.5), pointAt(0.2));
      const sliderValue = () =>
        document.querySelector<HTMLInputElement>('.param-slider.vertical > input')!.value;
      expect(Number(await browser.run(sliderValue))).toBeGreaterThan(10);
      await browser.click('Close');

      await runCommand(browser, 'Reverse');
      await waitForTitle(browser, 'ramp.wav *');
      await browser.press('Control+Shift+S');
      await browser.click('Save');
      await waitForStatus(browser, 'Saved ramp.wav to');
      await browser.open(baseURL!);
      for (const name of ['File', 'Open Recent', 'ramp.wav']) await browser.click(name);
      await waitForTitle(browser, 'ramp.wav');
    });

    test(`${engine} records, undoes and restores a take`, async ({ baseURL }) => {
      const browser = await openWindow(engine, baseURL!);
      await browser.click('Record');
      await browser.waitFor(() => document.querySelector('[role="dialog"]'));
      await browser.press('Enter');
      await waitForStatus(browser, 'Recording...');
      await browser.waitFor(() => {
        const time = document.querySelector('[aria-label="Playhead time"]')!.textContent!;
        return Number(time.split(':')[1]) > 3;
      });
      await browser.press(' ');
      await waitForStatus(browser, 'Recorded');
      await browser.press('Control+z');
      await waitForStatus(browser, '0:00.000');
      await browser.press('Control+Shift+z');
      const file = await exportFile(browser, 'Wave PCM (*.wav)');
      // Three seconds in stereo. The simulated microphones send a continuous tone, but on a busy machine, that of WebKit
      // has gaps of half a second.
      const samples = lastSamples(file, 3 * 48_000 * 2);
      expect(samples.filter((sample) => sample !== 0).length).toBeGreaterThan(samples.length / 2);
    });

    test(`${engine} recovers all samples of a file after a crash`, async ({ baseURL }) => {
      const { samples, content } = rampFile();
      let browser = await openWindow(engine, baseURL!);
      await browser.run(() => localStorage.setItem('quavelle:prefs', '{"autosaveInterval":5}'));
      await browser.open(baseURL!);
      await openFile(browser, 'ramp.wav', content);
      await runCommand(browser, 'Reverse');
      await waitForTitle(browser, 'ramp.wav *');
      await browser.waitFor(async () => {
        const root = await navigator.storage.getDirectory();
        const folder = await root.getDirectoryHandle('quavelle-autosave', { create: true });
        for await (const [name, file] of folder as unknown as Iterable<[string, FileSystemFileHandle]>) {
          if (name.endsWith('.json') && (await file.getFile()).size > 0) return true;
        }
      });
      await browser.kill();
      browser = await openWindow(engine, baseURL!);
      await browser.click('Recover');
      await waitForTitle(browser, 'ramp.wav *');
      const file = await exportFile(browser, 'Wave PCM (*.wav)');
      expect(lastSamples(file, samples.length)).toEqual(samples.toReversed());
    });

    test(`${engine} exports files of the exact length, and mixes a session down`, async ({ baseURL }) => {
      test.skip(!hasTools('ffmpeg'), 'needs ffmpeg');
      const { samples, content } = rampFile();
      const vorbis = runTool('ffmpeg', ['-i', 'IN', '-c:a', 'libvorbis', '-f', 'ogg', 'OUT'], content);
      const browser = await openWindow(engine, baseURL!);
      await openFile(browser, 'ramp.ogg', vorbis);
      await waitForStatus(browser, '0:02.000');
      const aac = runTool('ffmpeg', ['-i', 'IN', '-ac', '2', '-c:a', 'aac', '-f', 'ipod', 'OUT'], content);
      await openFile(browser, 'ramp.m4a', aac);
      const opened = decode(await exportFile(browser, 'FLAC (*.flac)'));
      const decoded = decode(aac).subarray(0, 2 * samples.length);
      const difference = decoded.reduce((max, sample, i) => Math.max(max, Math.abs(sample - opened[i])), 0);
      expect(difference).toBeLessThan(0.001);
      await openFile(browser, 'ramp.wav', content);
      const formats = ['FLAC (*.flac)', 'MP3 Audio (*.mp3)', 'Ogg Opus (*.opus)'];
      if (engine === 'WebKit') formats.push('AAC in MPEG-4 (*.m4a)');
      for (const format of formats) {
        expect(decode(await exportFile(browser, format)).length, format).toBe(samples.length);
      }
      await runCommand(browser, 'Insert Files');
      await browser.waitFor(() =>
        document.querySelector('[aria-label="History"]')!.textContent!.includes('Insert'),
      );
      await browser.click('Mixer');
      // At 0 dB, the cap of the fader is in the upper half.
      await browser.waitFor(() => {
        const [fader, cap] = ['.fader', '.fader .cap'].map((part) =>
          document.querySelector(part)?.getBoundingClientRect(),
        );
        return fader && cap && cap.bottom < fader.top + fader.height / 2;
      });
      for (const name of ['Multitrack', 'Mixdown Session to New File', 'Entire Session'])
        await browser.click(name);
      await browser.waitFor(() => document.title.includes('mixdown'));
      const mix = lastSamples(await exportFile(browser, 'Wave PCM (*.wav)'), 2 * samples.length);
      expect(mix.filter((_, i) => i % 2 === 0)).toEqual(samples);
    });
  });
}
