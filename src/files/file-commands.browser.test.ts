import { beforeEach, expect, test } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { createMarker, type Marker } from '../core/documents/markers';
import type { FileService } from '../core/file-service';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import { openCommands } from './open-commands';
import { saveCommands } from './save-commands';

let app: App;
/** The documents that opening a file returns, by file name. */
let stored: Map<string, AppDocument>;
let saved: string[];

beforeEach(() => {
  app = createEditorApp();
  app.commands.register([...openCommands, ...saveCommands]);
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
const store = (name: string, frames: number, value: number, sampleRate = 48000, markers: Marker[] = []) =>
  stored.set(
    name,
    new AudioDocument({ name, sampleRate, channels: [createChannel(frames, () => value)], markers }),
  );

test('appends files in order at the sample rate of the first, with markers, and closes them', async () => {
  const document = openAudio(app, [createChannel(100, () => 1), createChannel(100, () => 1)]);
  store('a.wav', 24000, 0.25, 24000, [createMarker({ name: 'Wren', start: 12000 })]);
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
  expect(document.state.markers).toMatchObject([{ name: 'Wren', start: 100 + 24000 }]);
});

test('Save All saves every changed file and activates the previous one again', async () => {
  const documents = ['a', 'b', 'c', 'd'].map((name) =>
    openAudio(app, [createChannel(10, () => 1)], { name }),
  );
  for (const document of [documents[0], documents[2]]) {
    app.activate(document);
    await app.commands.run('fx.invert');
  }
  app.activate(documents[1]);
  const { state } = documents[3];
  const edit = () => documents[3].record('Louder', { ...state, channels: [createChannel(10, () => 2)] });
  documents[3].addPendingWork(Promise.resolve().then(edit));
  await app.commands.run('file.saveAll');
  expect([saved, app.active]).toEqual([['a', 'c', 'd'], documents[1]]);
  expect(app.commands.isEnabled('file.saveAll')).toBe(false);
});

test('cancelling one file of Save All skips the rest', async () => {
  for (const name of ['a', 'b', 'c']) {
    openAudio(app, [createChannel(10, () => 1)], { name });
    await app.commands.run('fx.invert');
  }
  const asked: string[] = [];
  app.files!.saveDocument = async ({ name }) => asked.push(name) === 0;
  await app.commands.run('file.saveAll');
  expect(asked).toEqual(['a']);
});
