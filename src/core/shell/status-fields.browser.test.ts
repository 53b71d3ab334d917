import { expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import { AudioEngine } from '../../engine/engine';
import { App } from '../app';
import { Prefs } from '../prefs';
import { formatFreeTime, registerStatusFields, statusFieldTexts } from './status-fields';

const gigabyte = 1024 ** 3;

test('the status bar shows the chosen fields of a file', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  registerStatusFields(app);
  const live = { cursor: null, freeBytes: 2 * gigabyte, dropped: 1 };
  expect(statusFieldTexts(app, live)).toEqual(['2.00 GB free']);
  const file = app.addDocument(AudioDocument.blank({ seconds: 1 }));
  file.info.bitDepth = 24;
  const cursor = { frame: 24000, rate: 48000, channel: 'L', db: -14.24 };
  expect(statusFieldTexts(app, { ...live, cursor })).toEqual([
    'L: -14.2 dB @ 0:00.500',
    '48000 Hz • 24-bit • Stereo',
    '281.3 KB',
    '0:01.000',
    '2.00 GB free',
  ]);
  for (const field of ['cursor', 'sampleType', 'size', 'fileStatus', 'freeTime', 'dropped']) {
    await app.commands.run(`status.${field}`);
  }
  expect(statusFieldTexts(app, live)).toEqual([
    'Not saved',
    '0:01.000',
    '2.00 GB free',
    '1 h 33 min free',
    '1 dropped',
  ]);
});

test.each([
  [3725, '1 h 2 min'],
  [60, '1 min'],
  [59.9, '59 s'],
  [-1, ''],
  [Number.POSITIVE_INFINITY, ''],
])('%f seconds of free space read "%s"', (seconds, text) => {
  expect(formatFreeTime(seconds)).toBe(text);
});
