import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { setRack } from '../../effect-ui/rack/rack-store';
import { createRack, createRackSlot, padRackSlots } from '../../effects/rack/rack';
import { AudioEngine } from '../../engine/engine';
import { installLocalSdk } from '../../host/local-sdk';
import type { ExportMode } from './export-defaults';
import { showExportDialog } from './export-dialog';

let app: App;

beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
});

afterEach(() => userEvent.keyboard('{Escape}{Escape}'));

function ask(sampleRate: number, channels: number, bitDepth = 24, mode: ExportMode = 'export') {
  const document = new AudioDocument({
    name: 'Take 1.wav',
    sampleRate,
    channels: Array(channels).fill(SampleChannel.silence(60 * sampleRate)),
    info: { bitDepth },
  });
  return showExportDialog(app, document, { mode, frames: document.length });
}

const field = (label: string) => page.getByLabelText(label, { exact: true });
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const notes = () => document.querySelector('.note[role=status]')!.textContent;

test('changing the format adapts name, sample type and settings, and notes what is lost', async () => {
  const answer = ask(96000, 6);
  await field('Format:').selectOptions('MP3 Audio (*.mp3)');
  const lost =
    'MP3 Audio supports a limited set of sample rates; the audio will be converted to 48000 Hz. ' +
    'MP3 Audio stores at most 2 channels; extra channels are left out. ' +
    'Only the first 2 of 6 channels are exported; Edit > Convert Sample Type mixes 5.1 into stereo.';
  expect(notes()).toBe(lost);
  await expect.element(field('File Name:')).toHaveValue('Take 1.mp3');
  await field('Bitrate (CBR):').click();
  await field('Bitrate (CBR):').selectOptions('128 kbps');
  expect(notes()).toBe(lost);
  await expect.element(field('Bitrate (CBR):')).toHaveFocus();
  await expect.element(page.getByText('Estimated file size: 938 KB')).toBeVisible();

  await field('Format:').selectOptions('Wave PCM (*.wav)');
  expect(notes()).toBe('');
  await expect.element(page.getByText('96000 Hz 6 Channels, 24-bit')).toBeVisible();
  await press('Export');
  expect(await answer).toMatchObject({
    fileName: 'Take 1.wav',
    options: { format: 'wav', sampleRate: 96000, channels: 6, bitDepth: 24, dither: 'triangular' },
  });
});

test('a typed extension selects the format while the name has it', async () => {
  const answer = ask(48000, 2);
  await field('Format:').selectOptions('MP3 Audio (*.mp3)');
  await field('Bitrate (CBR):').selectOptions('320 kbps');
  for (const [name, format] of [
    ['Show.wav', 'wav'],
    ['Show.wav notes', 'mp3'],
  ]) {
    await field('File Name:').fill(name);
    await expect.element(field('Format:')).toHaveValue(format);
  }
  await expect.element(field('Bitrate (CBR):')).toHaveValue('320');
  await field('File Name:').fill('Show.wav ');
  await userEvent.keyboard('{Enter}');
  expect(await answer).toMatchObject({ fileName: 'Show.wav', options: { format: 'wav', bitDepth: 24 } });
});

test('warns about clipping, except for float files', async () => {
  const channels = [SampleChannel.silence(100), SampleChannel.fromSamples(new Float32Array(100).fill(-1.26))];
  const mix = new AudioDocument({ name: 'Mix.wav', sampleRate: 48000, channels, info: { bitDepth: 32 } });
  const answer = showExportDialog(app, mix, { mode: 'export', frames: 100 });
  const note = page.getByText('Peaks reach +2.0 dB: what is above 0 dB is cut off.');
  await expect.element(field('Format:')).toHaveValue('wav');
  await expect.element(note).not.toBeInTheDocument();
  await field('Format:').selectOptions('FLAC (*.flac)');
  await expect.element(note).toBeVisible();
  await press('Cancel');
  await answer;
});

test('notes that the Effects Rack is not exported', async () => {
  const sound = AudioDocument.blank({ name: 'Laser.wav', seconds: 1 });
  const slots = padRackSlots([createRackSlot('echo')]);
  setRack(app, sound, { ...createRack(), slots });
  const note = page.getByText('is not in the file until you apply it');
  const answer = showExportDialog(app, sound, { mode: 'export', frames: 48_000 });
  await expect.element(note).toBeVisible();
  await press('Cancel');
  await answer;
  setRack(app, sound, { ...createRack(), slots, power: false });
  const next = showExportDialog(app, sound, { mode: 'export', frames: 48_000 });
  await expect.element(field('File Name:')).toBeVisible();
  expect(note.elements()).toEqual([]);
  await press('Cancel');
  await next;
});

test('Enter and Escape act on the sample type dialog when it is open', async () => {
  const answer = ask(44100, 2, 32);
  await press('Change...');
  await expect.element(page.getByText(/^Source: 44100 Hz Stereo, 32-bit \(float\)\./)).toBeVisible();
  await expect.element(field('Sample Rate:')).toHaveFocus();
  await expect.element(field('Dither:')).not.toBeVisible();
  await field('Bit Depth:').selectOptions('16-bit');
  await expect.element(field('Dither:')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('button', { name: 'Change...' })).toHaveFocus();
  await expect.element(page.getByText('44100 Hz Stereo, 32-bit (float)')).toBeVisible();

  await press('Change...');
  await field('Sample Rate:').selectOptions('22050 Hz');
  await field('Channels:').selectOptions('Mono');
  await field('Bit Depth:').selectOptions('8-bit');
  await field('Dither:').selectOptions('Triangular, Noise Shaped');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('22050 Hz Mono, 8-bit')).toBeVisible();
  await press('Export');
  const type = { sampleRate: 22050, channels: 1, bitDepth: 8, dither: 'shaped' };
  expect((await answer)!.options).toMatchObject(type);
});

test('remembers the last choices, but not the dither of MP3', async () => {
  const first = ask(48000, 2);
  await field('Format:').selectOptions('MP3 Audio (*.mp3)');
  await field('Bitrate (CBR):').selectOptions('320 kbps');
  await page.getByLabelText('Include markers and other metadata').click();
  await press('Export');
  const mp3 = { format: 'mp3', dither: 'none', settings: { bitrate: 320 } };
  expect((await first)!.options).toMatchObject({ ...mp3, markers: false, meta: false });

  const next = ask(48000, 2);
  await press('Export');
  expect((await next)!.options).toMatchObject({ ...mp3, markers: true, meta: true });

  const saveAs = ask(48000, 2, 16, 'saveAs');
  await press('Save');
  expect((await saveAs)!.options).toMatchObject({ format: 'wav', dither: 'triangular', bitDepth: 16 });
});

test('defaults to a download for exports, and to the storage for Save As', async () => {
  installLocalSdk();
  for (const [mode, place, button] of [
    ['saveAs', 'ombrix', 'Save'],
    ['export', 'download', 'Export'],
    ['copy', 'download', 'Save'],
    ['saveAs', 'ombrix', 'Save'],
  ] as const) {
    const answer = ask(48000, 2, 24, mode);
    await expect.element(field('Location:')).toHaveValue(place);
    await press(button);
    expect((await answer)!.location.type).toBe(place);
  }
});

test('requires a file name', async () => {
  const answer = ask(48000, 2);
  for (const name of ['  ', '.wav', '...']) {
    await field('File Name:').fill(name);
    await press('Export');
    await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a file name.');
    await expect.element(field('File Name:')).toHaveFocus();
  }
  await field('File Name:').fill('a/b:c');
  await userEvent.keyboard('{Enter}');
  expect((await answer)!.fileName).toBe('a_b_c.wav');
});
