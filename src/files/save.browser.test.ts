import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument, type AudioDocumentOptions } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import type { FileService } from '../core/file-service';
import { Prefs } from '../core/prefs';
import { handleGlobalKeyDown } from '../core/shell/keyboard';
import { AudioEngine } from '../engine/engine';
import { installLocalSdk } from '../host/local-sdk';
import { encodeAudio } from './export/encode-audio';
import { defaultExportOptions } from './export/export-options';
import { readFileTags, readForeignMetadata } from './formats/file-tags';
import { readMp3Bitrate } from './formats/mp3-bitrate';
import { utf8Bytes } from './formats/text';
import { readWav } from './formats/wav-reader';
import { openAudioFile } from './open';
import { markMissingFiles } from './replaced-files';
import { type ExportedFile, saveDocument, saveDocumentAs } from './save';
import { saveCommands } from './save-commands';

let app: App;
let exported: ExportedFile[];

beforeEach(() => {
  // Selects an empty storage for each test.
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  document.querySelector('.dialog-backdrop')?.remove();
  app = new App(new AudioEngine(), new Prefs(null));
  exported = [];
  app.on('exported', (file) => exported.push(file));
});

const folder = '/local-device/Quavelle';

function openDocument(options: Partial<AudioDocumentOptions> = {}): AudioDocument {
  const channel = SampleChannel.fromSamples(new Float32Array(4800).fill(0.25));
  return app.addDocument(
    new AudioDocument({ name: 'Take', sampleRate: 48000, channels: [channel, channel], ...options }),
  );
}

/** Sets every sample to a value, as an edit. */
function fill(document: AudioDocument, value: number): void {
  const channel = SampleChannel.fromSamples(new Float32Array(document.length).fill(value));
  document.apply('Fill', { ...document.state, channels: document.state.channels.map(() => channel) });
}

const readStored = async (name: string) =>
  readWav(new Uint8Array(await (await globalThis.ombrix!.fs.read(`${folder}/${name}`)).arrayBuffer()));

const dialog = (title: string) => page.getByRole('dialog', { name: title });
const press = (title: string, button: string) =>
  dialog(title).getByRole('button', { name: button, exact: true }).click();

/** Resolves with the name and data of the next download. */
function nextDownload(): Promise<{ name: string; data: ArrayBuffer }> {
  return new Promise((resolve) => {
    const onClick = async (event: MouseEvent) => {
      const link = event.target as HTMLAnchorElement;
      if (!link.download) return;
      removeEventListener('click', onClick);
      event.preventDefault();
      resolve({ name: link.download, data: await (await fetch(link.href)).arrayBuffer() });
    };
    addEventListener('click', onClick);
  });
}

test('Save uses the format of the last Save As, and later conversions', async () => {
  const document = openDocument();
  fill(document, 0.5);
  const saving = saveDocument(app, document);
  await dialog('Save As').getByLabelText('File Name:').fill('Mix v1.2');
  await press('Save As', 'Save');
  expect(await saving).toBe(true);
  const path = `${folder}/Mix v1.2.wav`;
  expect([document.name, document.source.path, document.dirty]).toEqual(['Mix v1.2.wav', path, false]);
  expect(exported).toMatchObject([{ doc: document, path, fileName: 'Mix v1.2.wav', mode: 'saveAs' }]);
  expect(app.statusMessage).toBe('Saved Mix v1.2.wav to ~/Quavelle in this browser');

  const mono = SampleChannel.fromSamples(new Float32Array(4410).fill(0.1));
  document.apply('Convert', { ...document.state, sampleRate: 44100, channels: [mono], bitDepth: 16 });
  expect(await saveDocument(app, document)).toBe(true);
  const { sampleRate, channels, bitDepth } = await readStored('Mix v1.2.wav');
  expect([sampleRate, channels.length, channels[0].length, bitDepth]).toEqual([44100, 1, 4410, 16]);
  expect([document.dirty, app.statusMessage]).toEqual([false, 'Saved Mix v1.2.wav']);

  fill(document, 2);
  await saveDocument(app, document);
  expect(app.statusMessage).toBe('Saved Mix v1.2.wav. Peaks reach +6.0 dB: what is above 0 dB is cut off.');

  fill(document, 0.5);
  document.rename('Chapter 2.wav');
  await saveDocument(app, document);
  expect(app.statusMessage).toBe('Saved Chapter 2.wav as Mix v1.2.wav');
});

test('asks before replacing another file, and keeps the entered name if declined', async () => {
  await globalThis.ombrix!.fs.write(`${folder}/Old.wav`, 'precious');
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Take.wav` } });
  const saving = saveDocument(app, document, { saveAs: true });
  await dialog('Save As').getByLabelText('File Name:').fill('Old');
  await press('Save As', 'Save');
  await expect
    .element(dialog('Replace File?'))
    .toHaveTextContent(`"Old.wav" already exists in ~/Quavelle. Do you want to replace it?`);
  await press('Replace File?', 'Cancel');
  await expect.element(dialog('Save As').getByLabelText('File Name:')).toHaveValue('Old.wav');
  await press('Save As', 'Cancel');
  expect(await saving).toBe(false);
  expect(await (await globalThis.ombrix!.fs.read(`${folder}/Old.wav`)).text()).toBe('precious');
});

test('Save As replaces the own file without asking, but Save a Copy asks', async () => {
  app.prefs.set('exportLocation', 'ombrix');
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Take.wav` } });
  for (const copy of [false, false, true]) {
    const saving = saveDocument(app, document, { saveAs: !copy, copy });
    await press(copy ? 'Save a Copy' : 'Save As', 'Save');
    if (copy) await press('Replace File?', 'Replace');
    expect(await saving).toBe(true);
  }
});

test.each([
  ['a video', 'clip.mp4', 2],
  ['a format that nothing here writes', 'song.ogg', 2],
  ['more channels than the format holds', 'surround.opus', 6],
])('Save asks for a new file instead of spoiling %s', async (_, name, count) => {
  const channels = Array(count).fill(SampleChannel.silence(100));
  const document = openDocument({ name, channels, source: { type: 'ombrix', path: `${folder}/${name}` } });
  const saving = saveDocument(app, document);
  await press('Save As', 'Cancel');
  expect(await saving).toBe(false);
});

test('asks before saving with fewer channels', async () => {
  const path = `${folder}/Choir.wav`;
  await globalThis.ombrix!.fs.write(path, 'ten channels');
  const channels = Array(10).fill(SampleChannel.silence(100));
  const document = openDocument({ name: 'Choir.wav', channels, source: { type: 'ombrix', path } });
  const saving = saveDocument(app, document);
  await press('Save As', 'Save');
  await press('Replace File?', 'Cancel');
  await press('Save As', 'Cancel');
  expect(await saving).toBe(false);
  expect(await (await globalThis.ombrix!.fs.read(path)).text()).toBe('ten channels');
});

test('a file that the browser has evicted becomes unsaved', async () => {
  const { fs } = globalThis.ombrix!;
  const path = `${folder}/Take.wav`;
  await fs.write(path, 'sound');
  const document = openDocument({ source: { type: 'ombrix', path } });
  await markMissingFiles(app);
  expect(document.dirty).toBe(false);
  await fs.discard!(path);
  await markMissingFiles(app);
  expect(document.dirty).toBe(true);
});

test('a file that was deleted while it had unsaved changes stays unsaved when they are undone', async () => {
  const { fs } = globalThis.ombrix!;
  const path = `${folder}/Deleted.wav`;
  await fs.write(path, 'sound');
  const document = openDocument({ source: { type: 'ombrix', path } });
  document.apply('Rename', { ...document.state, meta: { title: 'Other' } });
  await fs.discard!(path);
  await markMissingFiles(app);
  document.history.undo();
  expect(document.dirty).toBe(true);
});

test('edits made during a Save stay unsaved', async () => {
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Busy.wav` } });
  const { fs } = globalThis.ombrix!;
  const { write } = fs;
  vi.spyOn(fs, 'write').mockImplementationOnce((...file) => {
    fill(document, 0.75);
    return write(...file);
  });
  await saveDocument(app, document);
  expect(document.dirty).toBe(true);
  expect((await readStored('Busy.wav')).channels[0][0]).toBe(0.25);
  document.history.undo();
  expect(document.dirty).toBe(false);
});

test('saves the last state when Save is pressed again during a slow save', async () => {
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Busy.wav` } });
  const { fs } = globalThis.ombrix!;
  const { write } = fs;
  let finishFirst = () => {};
  vi.spyOn(fs, 'write').mockImplementationOnce(async (...file) => {
    await new Promise<void>((resolve) => {
      finishFirst = resolve;
    });
    return write(...file);
  });
  app.files = { saveDocument: (file: AudioDocument) => saveDocument(app, file) } as unknown as FileService;
  app.commands.register(saveCommands);
  const onKeyDown = (event: KeyboardEvent) => handleGlobalKeyDown(app, event);
  addEventListener('keydown', onKeyDown);
  const first = saveDocument(app, document);
  await expect.poll(() => vi.mocked(fs.write).mock.calls.length).toBe(1);
  await expect.element(dialog('Saving Take')).toBeVisible();
  fill(document, 0.75);
  await userEvent.keyboard('{Control>}ss{/Control}');
  finishFirst();
  await first;
  await expect.poll(() => document.dirty).toBe(false);
  expect((await readStored('Busy.wav')).channels[0][0]).toBe(0.75);
  expect(vi.mocked(fs.write).mock.calls.length).toBe(2);
  removeEventListener('keydown', onKeyDown);
});

test('asks before replacing a newer version from another tab, and stays unsaved', async () => {
  const { fs } = globalThis.ombrix!;
  const path = `${folder}/Shared.wav`;
  const { modified } = await fs.write(path, 'old');
  const document = openDocument({ source: { type: 'ombrix', path, modified: Number(modified) } });
  await fs.write(path, 'newer');
  const saving = saveDocument(app, document);
  await press('Replace Newer File?', 'Cancel');
  expect(await saving).toBe(false);
  expect(await (await fs.read(path)).text()).toBe('newer');

  const other = openDocument({ name: 'Shared' });
  const replacing = saveDocument(app, other, { saveAs: true });
  await press('Save As', 'Save');
  await press('Replace File?', 'Replace');
  expect(await replacing).toBe(true);
  expect([other.dirty, document.dirty]).toEqual([false, true]);
  expect(await saveDocument(app, other)).toBe(true);
});

test('asks before replacing a file that another tab has stored under the chosen name', async () => {
  const { fs } = globalThis.ombrix!;
  const { write } = fs;
  const path = `${folder}/Take.wav`;
  const document = openDocument();
  for (const [answer, isSaved] of [
    ['Cancel', false],
    ['Replace', true],
  ] as const) {
    await fs.discard!(path);
    vi.spyOn(fs, 'write').mockImplementationOnce(async (...file) => {
      await write(path, 'precious');
      return write(...file);
    });
    const saving = saveDocument(app, document, { saveAs: true });
    await press('Save As', 'Save');
    await press('Replace File?', answer);
    expect([await saving, (await (await fs.read(path)).text()) === 'precious']).toEqual([isSaved, !isSaved]);
  }
});

test('warns before markers are lost in a format that does not store them', async () => {
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Take.flac` } });
  const mark = (name: string) => {
    const markers = [...document.state.markers, createMarker({ start: 1, name })];
    document.apply('Add Marker', { ...document.state, markers });
  };
  mark('A');
  for (const name of ['A', 'B']) {
    if (name === 'B') mark(name);
    const saving = saveDocument(app, document);
    await expect.element(dialog('Save As')).toHaveTextContent('FLAC does not store markers; choose Wave PCM');
    await press('Save As', 'Save');
    expect(await saving).toBe(true);
    fill(document, 0.5);
    expect(await saveDocument(app, document)).toBe(true);
  }
});

test('keeps the bit rate of an Opus file that is opened and saved repeatedly', async () => {
  const options = defaultExportOptions({ sampleRate: 48000, channels: 1 }, 'opus');
  const picture = {
    kind: 'vorbis-comment',
    id: '',
    body: utf8Bytes(`PICTURE=${'A'.repeat(20000)}`),
  } as const;
  for (const length of [14_400, 96_000]) {
    const noise = Float32Array.from({ length }, (_, i) => ((i * i * 48271) % 65537) / 65537 - 0.5);
    const channels = [SampleChannel.fromSamples(noise)];
    const song = await encodeAudio({ sampleRate: 48000, channels, foreign: [picture] }, options);
    const { info } = await openAudioFile(song, 'Song.opus');
    expect(info.exportOptions).toMatchObject({ settings: { bitrate: 128 } });
  }
});

test('Save keeps the bit rate and the cover picture of an MP3 file', async () => {
  const path = `${folder}/Song.mp3`;
  const picture = { kind: 'id3v2.3', id: 'APIC', body: new Uint8Array([0, 1, 2, 3]) } as const;
  const options = defaultExportOptions({ sampleRate: 44100, channels: 2 }, 'mp3');
  const channels = [0, 1].map(() => SampleChannel.silence(44100));
  const song = await encodeAudio(
    { sampleRate: 44100, channels, foreign: [picture] },
    { ...options, settings: { bitrate: 320 } },
  );
  const document = app.addDocument(await openAudioFile(song, 'Song.mp3', { type: 'ombrix', path }));
  fill(document, 2);
  expect(await saveDocument(app, document)).toBe(true);
  const saved = await globalThis.ombrix!.fs.read(path);
  expect([await readMp3Bitrate(saved), await readForeignMetadata(saved)]).toEqual([320, [picture]]);

  // Encoding it again for a change of tags would lose quality.
  const item = await globalThis.ombrix!.fs.write(path, new Blob([saved, 'Lyrics']));
  const source = { ...document.source, modified: Number(item.modified) };
  const reopened = app.addDocument(await openAudioFile(saved, 'Song.mp3', source));
  reopened.apply('Edit Metadata', { ...reopened.state, meta: { title: 'Song' } });
  expect(await saveDocument(app, reopened)).toBe(true);
  expect(app.statusMessage).toBe('Saved Song.mp3');
  const retagged = await globalThis.ombrix!.fs.read(path);
  expect([await readFileTags(retagged), await retagged.slice(-6).text()]).toEqual([
    { title: 'Song' },
    'Lyrics',
  ]);
});

test('copies of an MP3 file are only encoded again if the dialog shows other options', async () => {
  const options = defaultExportOptions({ sampleRate: 44100, channels: 2 }, 'mp3');
  const channels = [0, 1].map(() => SampleChannel.silence(44100));
  const encode = (bitrate: number) =>
    encodeAudio({ sampleRate: 44100, channels }, { ...options, settings: { bitrate } });
  const open = async (name: string, ...parts: BlobPart[]) => {
    const path = `${folder}/${name}`;
    const item = await globalThis.ombrix!.fs.write(path, new Blob([...parts, 'Lyrics']));
    const source = { type: 'ombrix' as const, path, modified: Number(item.modified) };
    const song = await openAudioFile(await globalThis.ombrix!.fs.read(path), name, source);
    song.apply('Edit Metadata', {
      ...song.state,
      meta: { title: 'Song' },
      markers: [createMarker({ start: 0 })],
    });
    return app.addDocument(song);
  };
  /** Whether the copy ends like the file. */
  const keepsEncoding = async (song: AudioDocument, change?: () => Promise<unknown>) => {
    const copying = saveDocumentAs(app, song, { mode: 'download' });
    await dialog('Download').getByLabelText('Format:').selectOptions('MP3 Audio (*.mp3)');
    await dialog('Download').getByLabelText('Bitrate').selectOptions('320 kbps');
    await change?.();
    const downloading = nextDownload();
    await press('Download', 'Download');
    expect(await copying).toBe(true);
    return new TextDecoder().decode((await downloading).data.slice(-6)) === 'Lyrics';
  };
  const song = await open('Song.mp3', await encode(320));
  expect(await keepsEncoding(song)).toBe(true);
  expect(await keepsEncoding(song, () => dialog('Download').getByLabelText('Include').click())).toBe(false);
  const variable = await open('Variable.mp3', await encode(256), await encode(320));
  expect(variable.info.exportOptions).toMatchObject({ settings: { bitrate: 320 } });
  expect(await keepsEncoding(variable)).toBe(false);
  await globalThis.ombrix!.fs.write(song.source.path!, await encode(320), { overwrite: true });
  expect(await keepsEncoding(song)).toBe(false);
});

test('warns once about metadata that the format does not support', async () => {
  const notices: string[] = [];
  app.on('notice', (message) => notices.push(message));
  const meta = { title: 'T', composer: 'C', key: 'Am' };
  const document = openDocument({ meta, source: { type: 'ombrix', path: `${folder}/Take.wav` } });
  for (const value of [0.1, 0.2]) {
    fill(document, value);
    await saveDocument(app, document);
  }
  expect(notices).toEqual(['Wave PCM files have no place for Composer, Key.']);
});

test('offers the edited copy of an imported file as a download once, as part of its save', async () => {
  for (const name of ['a.wav', 'b.wav']) {
    const document = openDocument({ name, source: { type: 'ombrix', path: `/Imports/1/${name}` } });
    const saving = saveDocument(app, document);
    if (name === 'a.wav') {
      await expect.element(dialog('Saved in This Browser')).toBeVisible();
      expect(document.saving).toBeDefined();
      await press('Saved in This Browser', 'Not Now');
    }
    expect(await saving).toBe(true);
  }
  expect(dialog('Saved in This Browser').elements()).toEqual([]);
});

test('suggests a lossless format for new documents after a lossy export', async () => {
  app.prefs.set('exportPrefs', { format: 'mp3' });
  const saving = saveDocument(app, openDocument());
  await expect.element(dialog('Save As').getByLabelText('Format:', { exact: true })).toHaveValue('wav');
  await press('Save As', 'Cancel');
  expect(await saving).toBe(false);
});

test('saves a selection to a separate file', async () => {
  app.prefs.set('exportLocation', 'ombrix');
  const document = openDocument({ name: 'Take 1.wav' });
  const saving = saveDocumentAs(app, document, { mode: 'selection', range: { start: 100, end: 300 } });
  await expect
    .element(dialog('Save Selection As').getByLabelText('File Name:'))
    .toHaveValue('Take 1 Selection.wav');
  await press('Save Selection As', 'Save');
  expect(await saving).toBe(true);
  expect((await readStored('Take 1 Selection.wav')).channels[0].length).toBe(200);
  expect([document.name, document.source]).toEqual(['Take 1.wav', { type: 'new' }]);
});

test('a cancelled export leaves no file', async () => {
  const document = openDocument({ channels: [SampleChannel.silence(3600 * 48000)] });
  const exporting = saveDocumentAs(app, document);
  await dialog('Export Audio File')
    .getByLabelText('Format:', { exact: true })
    .selectOptions('MP3 Audio (*.mp3)');
  await press('Export Audio File', 'Export');
  await press('Exporting Take.mp3', 'Cancel');
  expect(await exporting).toBe(false);
  expect([app.statusMessage, exported]).toEqual(['Cancelled', []]);
  await expect(globalThis.ombrix!.fs.stat(`${folder}/Take.mp3`)).rejects.toThrow('File not found');
});

test('a Save waits for edits under way, unless the user cancels', async () => {
  const document = openDocument({ source: { type: 'ombrix', path: `${folder}/Take.wav` } });
  let finish = () => {};
  const computed = new Promise<void>((resolve) => {
    finish = resolve;
  });
  document.addPendingWork(computed.then(() => fill(document, 0.5)));
  const cancelled = saveDocument(app, document);
  await press('Finishing edits of Take', 'Cancel');
  expect(await cancelled).toBe(false);
  const saving = saveDocument(app, document);
  await expect.element(dialog('Finishing edits of Take')).toBeVisible();
  finish();
  expect([await saving, document.dirty]).toEqual([true, false]);
  expect((await readStored('Take.wav')).channels[0][0]).toBe(0.5);
});

test('Save does not wait for Save a Copy', async () => {
  const document = openDocument({
    channels: [SampleChannel.silence(3600 * 48000)],
    source: { type: 'ombrix', path: `${folder}/Take.wav` },
  });
  const copying = saveDocument(app, document, { copy: true });
  await dialog('Save a Copy').getByLabelText('Format:', { exact: true }).selectOptions('MP3 Audio (*.mp3)');
  await press('Save a Copy', 'Save');
  await expect.element(dialog('Saving Take.mp3')).toBeVisible();
  document.apply('Trim', { ...document.state, channels: [SampleChannel.silence(100)] });
  expect([await saveDocument(app, document), document.dirty]).toEqual([true, false]);
  await press('Saving Take.mp3', 'Cancel');
  expect(await copying).toBe(false);
});

test('a rejected or cancelled download in the Android app leaves the document unsaved', async () => {
  const document = openDocument();
  fill(document, 0.5);
  const exportBlob = vi.fn().mockRejectedValueOnce(new Error('Операция не выполнена'));
  vi.stubGlobal('FabrinHost', { postMessage() {} });
  vi.stubGlobal('__fabrinSDK', { exportBlob });
  const download = async () => {
    const saving = saveDocument(app, document, { saveAs: true });
    await dialog('Save As').getByLabelText('Location:').selectOptions('This device (download)');
    await press('Save As', 'Save');
    return { saving };
  };
  await expect((await download()).saving).rejects.toThrow('Операция не выполнена');
  exportBlob.mockImplementation(
    (_data, _name, { signal }) =>
      new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  );
  const { saving } = await download();
  await press('Saving Take.wav', 'Cancel');
  expect(await saving).toBe(false);
  expect([document.dirty, document.source.type, exported]).toEqual([true, 'new', []]);
  vi.unstubAllGlobals();
});

test('offers a download if the storage rejects an encoded file', async () => {
  const document = openDocument({ name: 'Long take' });
  fill(document, 0.5);
  const write = vi.spyOn(globalThis.ombrix!.fs, 'write').mockRejectedValue(new Error('It is too long.'));
  const declined = saveDocument(app, document, { saveAs: true });
  await press('Save As', 'Save');
  await press('Download Instead?', 'Cancel');
  await expect(declined).rejects.toThrow('It is too long.');
  expect([document.dirty, exported]).toEqual([true, []]);

  const saving = saveDocument(app, document, { saveAs: true });
  await press('Save As', 'Save');
  await expect.element(dialog('Download Instead?')).toHaveTextContent('It is too long.');
  const downloading = nextDownload();
  await press('Download Instead?', 'Download');
  expect(await saving).toBe(true);
  const { name, data } = await downloading;
  expect([name, readWav(new Uint8Array(data)).channels[0][0]]).toEqual(['Long take.wav', 0.5]);
  expect([document.dirty, document.source.type]).toEqual([false, 'download']);
  write.mockRestore();
});

test('Save offers a download if the storage rejects the file', async () => {
  const document = openDocument({ name: 'Long.wav', source: { type: 'ombrix', path: `${folder}/Long.wav` } });
  fill(document, 0.5);
  const write = vi.spyOn(globalThis.ombrix!.fs, 'write').mockRejectedValue(new Error('It is too long.'));
  const saving = saveDocument(app, document);
  const downloading = nextDownload();
  await press('Download Instead?', 'Download');
  expect(await saving).toBe(true);
  const { name, data } = await downloading;
  expect([name, readWav(new Uint8Array(data)).channels[0][0]]).toEqual(['Long.wav', 0.5]);
  expect([document.dirty, document.source.type]).toEqual([false, 'download']);
  write.mockRestore();
});

test('a recording stays unsaved if its download is not confirmed when it is closed', async () => {
  const document = openDocument();
  fill(document, 0.5);
  app.commands.register([{ id: 'file.save', label: 'Save', run: () => saveDocument(app, document) }]);
  const closing = app.closeDocument(document);
  await press('Save changes?', 'Save');
  await dialog('Save As').getByLabelText('Location:').selectOptions('download');
  const downloading = nextDownload();
  await press('Save As', 'Save');
  await downloading;
  // A second Enter in "Save As" lands here.
  await expect.element(dialog('Close the File?')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  expect([await closing, document.dirty]).toEqual([false, true]);
});

test('a download instead of a file that exceeds the quota leaves the document unsaved', async () => {
  const source = { type: 'ombrix' as const, path: `${folder}/Full.wav` };
  const document = openDocument({ name: 'Full.wav', source });
  fill(document, 0.5);
  const { fs } = globalThis.ombrix!;
  const write = vi.spyOn(fs, 'write').mockRejectedValue(new DOMException('', 'QuotaExceededError'));
  app.commands.register([{ id: 'file.save', label: 'Save', run: () => saveDocument(app, document) }]);
  const closing = app.closeDocument(document);
  const downloading = nextDownload();
  await press('Save changes?', 'Save');
  await press('Download Instead?', 'Download');
  expect([await closing, (await downloading).name]).toEqual([false, 'Full.wav']);
  expect([document.dirty, document.source]).toEqual([true, source]);
  write.mockRestore();
  expect([await saveDocument(app, document), document.dirty]).toEqual([true, false]);
});

test('offers only downloads without a storage', async () => {
  const { ombrix } = globalThis;
  globalThis.ombrix = undefined;
  const saving = saveDocument(app, openDocument());
  const location = dialog('Save As').getByLabelText('Location:');
  await expect.element(location).toHaveValue('download');
  await expect.element(location.getByRole('option').first()).toBeDisabled();
  await press('Save As', 'Cancel');
  await saving;
  globalThis.ombrix = ombrix;
});
