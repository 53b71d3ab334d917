import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import type { FileService } from '../../core/file-service';
import { createChannel, createEditorApp, openAudio, runWithDialog } from './test-app';

let app: App;
/** What the file room would open, by file name. */
let stored: Map<string, AppDocument>;
let saved: string[];

beforeEach(() => {
  app = createEditorApp();
  stored = new Map();
  saved = [];
  app.files = {
    audioFileAccept: '.wav',
    pickLocalFiles: async ({ accept } = {}) => (accept === '.wav' ? pickAll() : []),
    openItems: async (items) =>
      (items as File[]).map(({ name }) => app.addDocument(stored.get(name)!, { activate: false })),
    saveDocument: async (document) => {
      saved.push(document.name);
      (document as AudioDocument).markSaved();
      return true;
    },
  } as Partial<FileService> as FileService;
});

const pickAll = () => [...stored.keys()].map((name) => new File([], name));
const store = (name: string, frames: number, value: number, sampleRate = 48000) =>
  stored.set(name, new AudioDocument({ name, sampleRate, channels: [createChannel(frames, () => value)] }));

test('files are appended in order at the rate of the first, and closed again', async () => {
  const document = openAudio(app, [createChannel(100, () => 1), createChannel(100, () => 1)]);
  store('a.wav', 24000, 0.25, 24000);
  store('b.wav', 10, 0.5);
  const session = Object.assign(new AudioDocument({ name: 'c', sampleRate: 1, channels: [] }), {
    kind: 'session',
  });
  stored.set('c.qvsx', session);
  await app.commands.run('file.appendCurrent');
  expect(document.length).toBe(100 + 48000 + 10);
  expect(document.state.channels[1].toArray(99, 100)[0]).toBe(1);
  expect(document.state.channels[1].toArray(24100, 24101)[0]).toBeCloseTo(0.25, 3);
  expect(document.state.channels[1].toArray(48100)).toEqual(new Float32Array(10).fill(0.5));
  expect(app.documents).toEqual([document]);
  expect(document.history.entries.map(({ label }) => label)).toEqual(['Open', 'Append', 'Append']);
});

test('Save All saves every changed file and returns to the one in use', async () => {
  const documents = ['a', 'b', 'c'].map((name) => openAudio(app, [createChannel(10, () => 1)], { name }));
  for (const document of [documents[0], documents[2]]) {
    app.activate(document);
    await app.commands.run('fx.invert');
  }
  app.activate(documents[1]);
  await app.commands.run('file.saveAll');
  expect([saved, app.active]).toEqual([['a', 'c'], documents[1]]);
  expect(app.commands.isEnabled('file.saveAll')).toBe(false);
});

test('a new file has the asked rate, channels and depth, and the next one starts with them', async () => {
  await runWithDialog(app, 'file.newAudio', async () => {
    await page.getByLabelText('File Name:').fill('  ');
    await page.getByLabelText('Sample Rate:').selectOptions('96000 Hz');
    await page.getByLabelText('Channels:').selectOptions('Mono');
    await page.getByLabelText('Bit Depth:').selectOptions('24');
  });
  const { name, sampleRate, channelCount, info, dirty } = app.active as AudioDocument;
  expect([name, sampleRate, channelCount, info.bitDepth, dirty]).toEqual(['Untitled', 96000, 1, 24, false]);
  expect([app.prefs.get('defaultRate'), app.prefs.get('defaultChannels')]).toEqual([96000, 1]);
});

test('silence of a typed length goes in at the selection', async () => {
  const document = openAudio(app, [createChannel(1000, () => 1)]);
  document.setSelection(400, 600);
  await runWithDialog(app, 'edit.insertSilence', () => page.getByLabelText('Duration:').fill('0:00.500'));
  expect([document.length, document.editRange()]).toEqual([25000, [400, 24400]]);
});
