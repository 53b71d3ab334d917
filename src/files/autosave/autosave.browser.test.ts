import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import { App } from '../../core/app';
import { createMarker } from '../../core/documents/markers';
import { createTabId } from '../../core/live-tabs';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import type { SessionBackup } from '../../multitrack/backups/session-backup';
import type { RecordOptions } from '../../recording/recorder';
import type { RecordedTake } from '../../recording/recording';
import { registerRecording } from '../../recording/registration';
import { Autosave } from './autosave';
import { AutosaveStore } from './store';

const store = new AutosaveStore();
let notices: string[];

beforeEach(async () => {
  const root = await navigator.storage.getDirectory();
  await root.removeEntry('quavelle-autosave', { recursive: true }).catch(() => {});
  notices = [];
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Starts the autosave of another tab. */
function openTab(tab = createTabId()): { app: App; autosave: Autosave } {
  const app = new App(new AudioEngine(), new Prefs(null));
  app.on('notice', (message) => notices.push(message));
  const autosave = new Autosave(app, store, tab, 1e6);
  app.autosave = autosave;
  autosave.stop();
  return { app, autosave };
}

function openChanged(app: App, name = 'take.wav', frames = 100_000): AudioDocument {
  const samples = Float32Array.from({ length: frames }, (_, i) => Math.sin(i));
  const channels = [samples, samples.toReversed()].map((channel) => SampleChannel.fromSamples(channel));
  const document = new AudioDocument({
    name,
    sampleRate: 44100,
    channels,
    info: { bitDepth: 24, exportOptions: { format: 'flac' } },
    source: { type: 'ombrix', path: '/take.wav', uid: 'u' },
  });
  change(document);
  return app.addDocument(document);
}

function change(document: AudioDocument): void {
  const markers = [createMarker({ start: 5, name: 'A', description: `${Math.random()}` })];
  document.apply('Change', { ...document.state, markers, meta: { title: 'T' } });
}

const openFolder = async () =>
  (await navigator.storage.getDirectory()).getDirectoryHandle('quavelle-autosave', { create: true });
const fileNames = async () => {
  const names: string[] = [];
  for await (const name of (await openFolder()).keys()) names.push(name);
  return names.sort();
};
const tabsOfRecords = async () => (await store.list()).map(({ session }) => session);

/** Writes a copy as a crashed tab leaves it. */
async function leaveUnsaved(): Promise<AudioDocument> {
  const { app, autosave } = openTab('gone');
  const document = openChanged(app);
  await autosave.run();
  return document;
}

async function write(name: string, text: string): Promise<void> {
  const file = await (await (await openFolder()).getFileHandle(name, { create: true })).createWritable();
  await file.write(text);
  await file.close();
}

test('hiding the page also copies edits made while copies were written', async () => {
  const { app, autosave } = openTab('hidden');
  const [first, second] = [openChanged(app, 'First.wav'), openChanged(app, 'Second.wav')];
  second.markSaved();
  autosave.start();
  const { write } = store;
  vi.spyOn(store, 'write').mockImplementationOnce(async (...copy) => {
    change(second);
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
    document.dispatchEvent(new Event('visibilitychange'));
    await write.apply(store, copy);
  });
  await autosave.run();
  const copied = async () => (await store.list()).map(({ name }) => name).sort();
  await expect.poll(copied).toEqual([first.name, second.name]);
  autosave.stop();
});

test.each(['emptied', 'removed'])(
  'offers a copy whose record was %s when Firefox was killed while replacing it',
  async (how) => {
    await leaveUnsaved();
    const folder = await openFolder();
    const name = (await fileNames()).find((name) => name.endsWith('.json'))!;
    await write(`${name}.new`, await (await (await folder.getFileHandle(name)).getFile()).text());
    if (how === 'emptied') await write(name, '');
    else await folder.removeEntry(name);
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 601_000);
    for (const time of ['first', 'second'])
      expect([time, await store.list()]).toMatchObject([time, [{ name: 'take.wav' }]]);
    const { autosave } = openTab('here');
    await autosave.discard(await autosave.check());
    expect(await fileNames()).toEqual([]);
  },
);

test('recovers the exact samples, markers and metadata of an unsaved document', async () => {
  const lost = await leaveUnsaved();
  const { app, autosave } = openTab('here');
  const records = await autosave.check();
  expect(records).toMatchObject([{ name: 'take.wav', frames: 100_000, bytes: 44 + 100_000 * 2 * 4 }]);
  const [document] = await autosave.recover(records);
  expect([app.active, document.dirty, document.sampleRate]).toEqual([document, true, 44100]);
  expect(document.state.channels.map((channel) => channel.toArray())).toEqual(
    lost.state.channels.map((channel) => channel.toArray()),
  );
  expect(document.state.markers).toMatchObject([{ start: 5, name: 'A' }]);
  expect([document.state.meta, document.source, document.info]).toEqual([
    lost.state.meta,
    lost.source,
    lost.info,
  ]);
  await autosave.run();
  expect(await tabsOfRecords()).toEqual(['here']);
});

test('keeps recovered files until their new copies are complete', async () => {
  await leaveUnsaved();
  const { autosave } = openTab('here');
  const write = vi.spyOn(store, 'write').mockRejectedValue(new Error('no room'));
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  await autosave.recover(await autosave.check());
  await autosave.run();
  await autosave.run();
  expect([await tabsOfRecords(), await autosave.check()]).toEqual([['gone'], []]);
  expect([notices.length, logged.mock.calls.length]).toEqual([1, 1]);
  write.mockRestore();
  // Simulates that the page ends right after it has written its own copy.
  const remove = vi.spyOn(store, 'remove').mockResolvedValue();
  await autosave.run();
  remove.mockRestore();
  expect((await tabsOfRecords()).sort()).toEqual(['gone', 'here']);
  vi.stubGlobal('navigator', { storage: navigator.storage });
  expect(await openTab('next').autosave.check()).toMatchObject([{ session: 'here' }]);
  expect(await tabsOfRecords()).toEqual(['here']);
});

test('deletes a copy when its document is saved, undone to the saved state, or closed', async () => {
  const { app, autosave } = openTab();
  const endings: ((document: AudioDocument) => unknown)[] = [
    (document) => document.markSaved(),
    (document) => document.history.undo(),
    (document) => app.closeDocument(document, { force: true }),
  ];
  for (const end of endings) {
    const document = openChanged(app);
    await autosave.run();
    expect(await fileNames()).toHaveLength(2);
    end(document);
    await autosave.run();
    await expect.poll(fileNames).toEqual([]);
  }
  const document = openChanged(app);
  const pass = autosave.run();
  document.markSaved();
  await pass;
  await autosave.run();
  expect(await fileNames()).toEqual([]);
});

test('writes copies again, with all samples, after the browser has evicted them', async () => {
  const { app, autosave } = openTab('here');
  const document = openChanged(app);
  await autosave.run();
  const root = await navigator.storage.getDirectory();
  await root.removeEntry('quavelle-autosave', { recursive: true });
  change(document);
  await autosave.run();
  const [record] = await store.list();
  const { channels } = await store.readAudio(record, () => {}, new AbortController().signal);
  expect(channels.map(({ length }) => length)).toEqual([100_000, 100_000]);
});

test('writes copies while the storage does not respond', async () => {
  vi.stubGlobal('ombrix', { fs: { stat: () => new Promise(() => {}) } });
  const { app, autosave } = openTab('here');
  const source = { type: 'ombrix', path: '/stored.wav' } as const;
  app.addDocument(new AudioDocument({ name: 'stored.wav', sampleRate: 8000, channels: [], source }));
  openChanged(app);
  autosave.run();
  await expect.poll(() => store.list()).toMatchObject([{ name: 'take.wav' }]);
});

test('keeps the copy of a downloaded document until it is closed', async () => {
  const { app, autosave } = openTab('here');
  const document = openChanged(app);
  await autosave.run();
  document.source = { type: 'download' };
  document.markSaved();
  await autosave.run();
  expect(await tabsOfRecords()).toEqual(['here']);
  await app.closeDocument(document);
  await expect.poll(tabsOfRecords).toEqual([]);
});

test('offers unsaved documents of a closed page, but not downloaded ones', async () => {
  const { app, autosave } = openTab('closed');
  const [downloaded] = ['downloaded.wav', 'unsaved.wav'].map((name) => openChanged(app, name));
  downloaded.source = { type: 'download' };
  downloaded.markSaved();
  await autosave.run();
  dispatchEvent(new PageTransitionEvent('pagehide'));
  expect(await openTab('next').autosave.check()).toMatchObject([{ name: 'unsaved.wav' }]);
  expect(await tabsOfRecords()).toEqual(['closed']);
});

test('writes only new samples, also during a recording into the document', async () => {
  const { app, autosave } = openTab();
  const write = vi.spyOn(store, 'write');
  const document = openChanged(app, 'a', 200_000);
  app.recorder = { document } as typeof app.recorder;
  await autosave.run();
  await autosave.run();
  const [channel, other] = document.state.channels;
  const edited = SampleChannel.fromSamples(new Float32Array(1000).fill(0.25)).concat(
    channel.slice(1000, 200_000),
  );
  await document.apply('Edit', { ...document.state, channels: [edited, other] });
  await autosave.run();
  expect(write).toHaveBeenCalledTimes(2);
  const [record] = await store.list();
  const folder = await openFolder();
  const sizes = await Promise.all(
    record.layout!.files.map(async (name) => (await (await folder.getFileHandle(name)).getFile()).size),
  );
  expect(sizes.toSorted((a, b) => a - b)).toEqual([4000, 1_600_000]);
  const { channels } = await store.readAudio(record, () => {}, new AbortController().signal);
  expect(channels[0].toArray()).toEqual(edited.toArray());
});

test('reports once that a document is too large for the storage', async () => {
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota: 2e6, usage: 1e6 });
  const { app, autosave } = openTab();
  openChanged(app, 'long.wav', 200_000);
  openChanged(app, 'short.wav', 10_000);
  await autosave.run();
  await autosave.run();
  expect((await store.list()).map(({ name }) => name)).toEqual(['short.wav']);
  expect(notices).toEqual([expect.stringContaining('"long.wav"')]);
});

test('deletes session backups when a copy exceeds the quota', async () => {
  const { app, autosave } = openTab('promised');
  app.sessionBackup = {
    freeQuota: vi.fn().mockResolvedValueOnce(true),
  } as Partial<SessionBackup> as SessionBackup;
  vi.spyOn(store, 'write').mockRejectedValueOnce(new DOMException('No space', 'QuotaExceededError'));
  openChanged(app);
  await autosave.run();
  expect([await tabsOfRecords(), notices]).toEqual([['promised'], []]);
});

test('copies a document of 10 GB if the quota allows it', async () => {
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota: 20e9, usage: 1e9 });
  const { app, autosave } = openTab();
  const { samples } = autosave.copies.of(openChanged(app, 'hours.wav'));
  vi.spyOn(samples, 'bytesFor').mockReturnValue(10e9);
  await autosave.run();
  expect(await store.list()).toMatchObject([{ name: 'hours.wav' }]);
});

test('does not offer the copies of an open tab', async () => {
  const { app, autosave } = openTab();
  openChanged(app);
  await autosave.run();
  expect(await openTab().autosave.check()).toEqual([]);
});

test('deletes old files without a record, but no new ones', async () => {
  await leaveUnsaved();
  const whole = await fileNames();
  await write('a.json', 'no record');
  await write('a.wav', 'x');
  await write('b.json', '');
  await write('b.wav', 'x');
  await write('c.json', '{"version":2}');
  await write('c.wav', 'x');
  expect(await store.list()).toHaveLength(1);
  expect(await fileNames()).toEqual(['a.wav', 'b.json', 'b.wav', 'c.json', 'c.wav', ...whole]);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 601_000);
  expect(await store.list()).toHaveLength(1);
  expect(await fileNames()).toEqual(['c.json', 'c.wav', ...whole]);
});

describe('a running recording', () => {
  let app: App;
  let tab: string;

  async function record(ownTab: string, document: AudioDocument, options?: RecordOptions) {
    tab = ownTab;
    const opened = openTab(tab);
    ({ app } = opened);
    opened.autosave.start();
    app.addDocument(document);
    registerRecording(app);
    await app.recorder!.start({ document, ...options });
  }
  /** Starts a recording whose take is put into several files. The result is filled when it ends. */
  async function recordTracks(split: (take: RecordedTake) => SampleChannel[][]): Promise<AudioDocument[]> {
    const files: AudioDocument[] = [];
    await record(createTabId(), AudioDocument.blank(), {
      document: undefined,
      draft: AudioDocument.blank(),
      async placeTake(take) {
        const { sampleRate, frames } = take;
        for (const channels of split(take))
          files.push(app.addDocument(new AudioDocument({ name: 'Track', sampleRate, channels })));
        for (const file of files) file.savedState = null;
        return { document: files[0], frames, sampleRate };
      },
    });
    return files;
  }
  const findTake = async () => (await store.list()).find(({ key }) => key === `${tab}-take1`);
  /** Resolves when that many seconds of the take are on the disk. */
  const copied = (seconds: number) =>
    expect
      .poll(async () => {
        const take = await findTake();
        return take ? take.frames / take.sampleRate : -1;
      })
      .toBeGreaterThanOrEqual(seconds);

  afterEach(async () => {
    await app.recorder!.stop();
    app.autosave!.stop();
  });

  test('is recovered as a separate document, with the markers set meanwhile', async () => {
    const document = AudioDocument.blank({ name: 'Voice', sampleRate: 32_000, channels: 1, seconds: 60 });
    await record('crashed', document, { replace: { start: 32_000, end: 64_000_000 } });
    await expect.poll(() => document.history.canUndo).toBe(true);
    const markers = [createMarker({ start: 40_000, name: 'A' })];
    document.apply('Add Marker', { ...document.state, markers });
    await copied(1.5);
    const { autosave } = openTab('here');
    const isTake = ({ name }: { name: string }) => name === 'Recording in Voice';
    // The record is missing for a moment while the next one replaces it.
    const records = await vi.waitUntil(
      async () => {
        const takes = (await autosave.check()).filter(isTake);
        return takes.length > 0 && takes;
      },
      { timeout: 15_000 },
    );
    const [file] = await autosave.recover(records);
    expect([file.name, file.sampleRate, file.channelCount, file.source]).toEqual([
      'Recording in Voice',
      32_000,
      1,
      { type: 'recovered' },
    ]);
    expect(file.length).toBeGreaterThanOrEqual(48_000);
    expect(file.state.markers).toMatchObject([{ start: 8000, name: 'A' }]);
    const [take] = app.recorder!.take!.toChannels();
    expect(file.state.channels[0].toArray()).toEqual(take.toArray(0, file.length));
  });

  test('starts with a copy of the document that it goes to', async () => {
    const document = AudioDocument.blank({ sampleRate: 48_000, channels: 1, seconds: 60 });
    document.savedState = null;
    await record(createTabId(), document, { at: 48_000 });
    await copied(1);
    const copies = async () => (await store.list()).filter(({ docId }) => docId === document.id);
    await expect.poll(copies).toMatchObject([{ session: tab }]);
  });

  test('is not offered in other tabs, and kept until its document has a copy', async () => {
    const document = AudioDocument.blank();
    await record(createTabId(), document);
    await copied(0);
    const offered = await openTab().autosave.check();
    expect(offered.filter(({ session }) => session === tab)).toEqual([]);
    const write = vi.spyOn(store, 'write').mockRejectedValue(new Error('no room'));
    vi.spyOn(console, 'error').mockReturnValue();
    await app.recorder!.stop();
    await app.autosave!.run();
    expect(write).not.toHaveBeenCalled();
    change(document);
    await app.autosave!.run();
    expect(write).toHaveBeenCalled();
    expect(await findTake()).toMatchObject({ frames: document.length });
    write.mockRestore();
    await app.autosave!.run();
    expect((await store.list()).filter(({ session }) => session === tab)).toMatchObject([
      { docId: document.id, frames: document.length },
    ]);
  });

  test.each([
    ['a new file', 0],
    ['a file with unsaved changes', 10],
  ])('has a copy after it was undone in %s, until it can no longer be redone', async (_, seconds) => {
    const document = AudioDocument.blank({ name: 'Voice', sampleRate: 48_000, channels: 1, seconds });
    if (seconds > 0) document.savedState = null;
    await record(createTabId(), document, { at: 0 });
    await copied(0);
    await app.recorder!.stop();
    await app.autosave!.run();
    const [recorded] = document.state.channels;
    document.history.undo();
    await app.autosave!.run();
    const names = async () =>
      (await store.list()).flatMap((record) => (record.session === tab ? record.name : []));
    const own = seconds > 0 ? ['Voice'] : [];
    const take = seconds > 0 ? 'Recording in Voice' : 'Voice';
    await expect.poll(names).toEqual(expect.arrayContaining([...own, take]));
    const copy = (await store.list()).find(({ session, name }) => session === tab && name === take)!;
    const { channels } = await store.readAudio(copy, () => {}, new AbortController().signal);
    expect(channels[0].toArray(0, 4800)).toEqual(recorded.toArray(0, 4800));

    document.history.redo();
    await app.autosave!.run();
    await expect.poll(names).toEqual(['Voice']);
    document.history.undo();
    document.history.dropRedo();
    await app.autosave!.run();
    await expect.poll(names).toEqual(own);
  });

  test('serves as the copy of all documents that contain only this take', async () => {
    const write = vi.spyOn(store, 'write');
    const files = await recordTracks(({ channels }) => [[...channels], [...channels]]);
    await copied(0);
    await app.recorder!.stop();
    await app.autosave!.run();
    expect(write).not.toHaveBeenCalled();
    await app.closeDocument(files[0], { force: true });
    await app.autosave!.run();
    expect(await findTake()).toMatchObject({ frames: files[1].length });
    change(files[1]);
    await app.autosave!.run();
    await expect.poll(findTake).toBeUndefined();
  });

  test.each([
    ['without its first and last frames', 100],
    ['after silence', -100],
  ])('serves as the exact copy of documents that contain it %s', async (_, start) => {
    const write = vi.spyOn(store, 'write');
    const files = await recordTracks(({ channels, frames }) => {
      const part = channels.map((channel) =>
        SampleChannel.silence(-start).concat(channel.slice(start, frames - 100)),
      );
      return [part.slice(0, 1), part];
    });
    await copied(1);
    await app.recorder!.stop();
    await app.autosave!.run();
    expect(write).not.toHaveBeenCalled();
    const { channels } = await store.readAudio((await findTake())!, () => {}, new AbortController().signal);
    const samplesOf = (audio: readonly SampleChannel[]) => audio.map((channel) => channel.toArray());
    expect(samplesOf(channels)).toEqual(samplesOf(files[1].state.channels));
  });

  test('is kept until all documents that contain parts of it have copies', async () => {
    const files = await recordTracks(({ channels, frames }) =>
      [0, frames >> 1].map((start) => channels.map((channel) => channel.slice(start, start + (frames >> 1)))),
    );
    await copied(3);
    const { write } = store;
    vi.spyOn(console, 'error').mockReturnValue();
    const writing = vi.spyOn(store, 'write').mockImplementation(async (state, ...copy) => {
      if (state === files[1].state) throw new Error('no room');
      return write.call(store, state, ...copy);
    });
    await app.recorder!.stop();
    await app.autosave!.run();
    expect(await findTake()).toBeDefined();
    writing.mockRestore();
    await app.autosave!.run();
    await expect.poll(findTake).toBeUndefined();
  });

  test('does not serve as the copy of a document without its pre-roll', async () => {
    let file: AudioDocument;
    await record(createTabId(), AudioDocument.blank(), {
      document: undefined,
      draft: AudioDocument.blank(),
      async placeTake({ channels, sampleRate }) {
        const part = channels.map((channel) => channel.slice(2 * sampleRate));
        file = app.addDocument(new AudioDocument({ name: 'Take', sampleRate, channels: part }));
        file.savedState = null;
        return { document: file, frames: file.length, sampleRate };
      },
    });
    await copied(3);
    await app.recorder!.stop();
    await app.autosave!.run();
    const records = (await store.list()).filter(({ session }) => session === tab);
    expect(records).toMatchObject([{ docId: file!.id, frames: file!.length }]);
  });

  test('continues when the disk is full, and is copied completely once there is space', async () => {
    const setQuota = (quotaSize?: number) =>
      cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin, quotaSize });
    vi.spyOn(console, 'error').mockReturnValue();
    await record('full', AudioDocument.blank());
    await copied(0);
    await setQuota(1);
    await expect.poll(() => notices.length).toBeGreaterThan(0);
    await expect.poll(() => app.recorder!.take!.length).toBeGreaterThan(200_000);
    expect([app.recording, notices]).toEqual([true, [expect.stringContaining('recording is not affected')]]);
    await setQuota();
    await copied(5);
  });
});
