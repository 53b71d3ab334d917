import { expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import type { ExportFormatId } from './export-formats';
import {
  defaultExportOptions,
  documentSampleType,
  type ExportOptions,
  estimateExportSize,
  normalizeExportOptions,
} from './export-options';

const stereo = { sampleRate: 48000, channels: 2, bitDepth: 16 };

test.each<[ExportFormatId, Partial<ExportOptions>, Partial<ExportOptions>, string]>([
  [
    'mp3',
    { sampleRate: 96000 },
    { sampleRate: 48000 },
    'MP3 Audio supports a limited set of sample rates; the audio will be converted to 48000 Hz.',
  ],
  [
    'mp3',
    { sampleRate: 46050 },
    { sampleRate: 48000 },
    'MP3 Audio supports a limited set of sample rates; the audio will be converted to 48000 Hz.',
  ],
  [
    'opus',
    { sampleRate: 44100 },
    { sampleRate: 48000 },
    'Ogg Opus supports only 48000 Hz; the audio will be converted to 48000 Hz.',
  ],
  [
    'mp3',
    { channels: 6 },
    { channels: 2 },
    'MP3 Audio stores at most 2 channels; extra channels are left out.',
  ],
  [
    'flac',
    { bitDepth: 32 },
    { bitDepth: 24 },
    'FLAC does not store 32-bit float audio; 24-bit will be used.',
  ],
  ['wav', { bitDepth: 20 }, { bitDepth: 24 }, 'Wave PCM does not store 20-bit audio; 24-bit will be used.'],
  ['flac', { sampleRate: 768000 }, { sampleRate: 655350 }, ''],
])('%s changes %o to %o with a note', (format, wanted, fitted, note) => {
  const { options, notes } = normalizeExportOptions(format, { ...stereo, ...wanted });
  expect(options).toMatchObject(fitted);
  expect(notes.join()).toBe(note);
});

test('limits format settings to those valid for the sample rate', () => {
  const bitrate = (sampleRate: number, wanted: number) =>
    normalizeExportOptions('mp3', { sampleRate, settings: { bitrate: wanted } }).options.settings.bitrate;
  expect([bitrate(44100, 320), bitrate(44100, 100), bitrate(22050, 192), bitrate(8000, 192)]).toEqual([
    320, 192, 160, 64,
  ]);
  const { settings } = normalizeExportOptions('flac', { settings: { bitrate: 192, level: 0 } }).options;
  expect(settings).toEqual({ level: 0 });
});

test('Save keeps the bit depth of the samples', () => {
  const depthFor = (bitDepth: number) =>
    documentSampleType(new AudioDocument({ name: 'a', sampleRate: 8000, channels: [], info: { bitDepth } }))
      .bitDepth;
  expect([8, 12, 16, 20, 24, 32, 64].map(depthFor)).toEqual([8, 16, 16, 24, 24, 32, 32]);
});

test('replaces invalid stored options by valid ones', () => {
  const stored = {
    sampleRate: 'fast',
    channels: 0,
    bitDepth: null,
    dither: 'loud',
    settings: { level: 'x' },
  };
  expect(normalizeExportOptions('mov', stored as never).options).toEqual({
    ...{ format: 'wav', sampleRate: 48000, channels: 1, bitDepth: 16 },
    ...{ dither: 'triangular', settings: {}, markers: true, meta: true },
  });
});

test('estimates file sizes', () => {
  const size = (format: ExportFormatId, sampleRate: number) =>
    estimateExportSize(defaultExportOptions({ ...stereo, sampleRate }, format), 60 * sampleRate, sampleRate);
  expect(size('wav', 44100)).toBe(10584044);
  expect(size('opus', 48000)).toBe(975000);
  expect(size('opus', 44100)).toBe(975000);
});
