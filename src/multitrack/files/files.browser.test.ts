import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { createMarker } from '../../core/documents/markers';
import { readZip, writeZip } from '../../files/formats/zip';
import { registerFiles } from '../../files/registration';
import { markMissingFiles } from '../../files/replaced-files';
import { saveDocument } from '../../files/save';
import { installLocalSdk } from '../../host/local-sdk';
import { SessionDocument } from '../../session/document';
import { replaceClips } from '../../session/edits/clips';
import type { Clip } from '../../session/records';
import { remixClip } from '../../session/remix/edits';
import { copySessionClips, pasteIntoSession } from '../../session-work/media/clipboard';
import { insertDocs } from '../../session-work/media/insert';
import { openSource } from '../../session-work/media/media-files';
import { clipRemixer } from '../../session-work/music/remixer';
import { clipStretcher } from '../../session-work/renders/stretcher';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { nextFrames } from '../../waveform/view/test-view';
import { missingSources } from '../missing-sources';
import { showSession } from '../test-session';
import { buildSessionZip } from './archive';
import { saveSession, saveSessionAs } from './save';

// Tests run in a private window, whose storage only references files instead of copying them.
vi.mock('../../files/export/storage-copies', () => ({ storageCopiesFiles: async () => true }));

beforeEach(() => {
  // Names the storage, so that each test starts with an empty one.
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
});

const folder = '/local-device/Quavelle';
const { put: putRow } = IDBObjectStore.prototype;

async function open() {
  const { app, session } = await showSession();
  registerFiles(app);
  /** Opens a file with a constant level and inserts it. */
  const insert = (level: number, name = 'Voice.wav', to = session) => {
    const file = openAudio(app, [createChannel(4800, () => level)], { name });
    return insertDocs(app, to, [file]).then(() => file);
  };
  /** Closes everything and opens a stored session again. */
  const reopen = async (path: string) => {
    for (const document of app.documents) await app.closeDocument(document, { force: true });
    const [opened] = await app.files!.openItems([{ name: path, path: `${folder}/${path}` }]);
    return opened as SessionDocument;
  };
  return { app, session, insert, reopen };
}

/** The first sample of the source of each clip. */
const levels = ({ state, pool }: SessionDocument) =>
  state.clips.map(({ sourceId }) => pool.get(sourceId)!.channels[0]?.toArray(0, 1)[0].toFixed(2));

function editSource(app: App, session: SessionDocument, id: string, level: number): AudioDocument {
  const file = openSource(app, session, session.pool.get(id)!);
  file.apply('Edit', { ...file.state, channels: [createChannel(file.length, () => level)] });
  return file;
}

function stretchFirstClip(app: App, session: SessionDocument): void {
  const [{ id }] = session.state.clips;
  clipStretcher(app, session).apply('Stretch Clip', [id], { mode: 'realtime', ratio: 1.5 });
}

/** Shortens the first clip to the second half of its music. */
function remixFirstClip(app: App, session: SessionDocument): void {
  const [{ id, sourceId }] = session.state.clips;
  const remixer = clipRemixer(app, session);
  const plan = { segments: [[2400, 4800]] as const, bpm: 120 };
  const source = remixer.derived(sourceId, plan.segments, 10);
  const remix = (clip: Clip) => remixClip(clip, { ...remixer.settingsFor(clip), xfade: 10 }, plan, source);
  session.apply('Remix', replaceClips(session.state, [id], remix));
}

test('keeps the audio of each clip across saves, deletion and undo', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await insert(0.5);
  await saveSession(app, session);
  const [, second] = session.state.clips;
  session.apply('Delete', { ...session.state, clips: [second] });
  await saveSession(app, session);
  session.history.undo();
  await saveSession(app, session);
  expect([session.dirty, session.source.path]).toEqual([false, `${folder}/Song.qvsx`]);

  const write = vi.spyOn(globalThis.ombrix!.fs, 'writeAll');
  await saveSession(app, session);
  expect(write.mock.lastCall![0].map(({ path }) => path)).toEqual([`${folder}/Song.qvsx`]);
  const { state } = session;
  const opened = await reopen('Song.qvsx');
  expect(levels(opened)).toEqual(['0.25', '0.50']);
  expect(opened.state).toEqual(state);
  expect(opened.dirty).toBe(false);
});

test('saves the session that was active when Save was pressed', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  const file = await insert(0.25);
  app.activate(session);
  const saving = app.commands.run('file.save');
  app.activate(file);
  await saving;
  expect([session.dirty, session.source.path]).toEqual([false, `${folder}/Song.qvsx`]);
});

test('a renamed session is saved to its file, which the status reports', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  session.rename('Album.qvsx');
  await saveSession(app, session);
  expect(app.statusMessage).toBe('Saved Album.qvsx as Song.qvsx');
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25']);
});

test('keeps the media of sessions apart whose names differ after a dot', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Ep.1.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  const { session: other } = await showSession();
  app.addDocument(other);
  other.rename('Ep.2.qvsx');
  await insert(0.5, 'Voice.wav', other);
  await saveSession(app, other);
  expect(levels(await reopen('Ep.1.qvsx'))).toEqual(['0.25']);
  expect(levels(await reopen('Ep.2.qvsx'))).toEqual(['0.50']);
});

test('keeps the audio of both versions after Save As', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song v1.1.qvsx');
  const file: AudioDocument = await insert(0.25);
  await saveSession(app, session);
  const saving = saveSessionAs(app, session, { saveAs: true });
  const name = page.getByRole('dialog', { name: 'Save As' }).getByRole('textbox', { name: 'Session name:' });
  await expect.element(name).toHaveValue('Song v1.1 (1)');
  await name.fill('Song v1.2');
  await page.getByRole('button', { name: 'Save' }).click();
  expect(await saving).toBe(true);
  expect(session.name).toBe('Song v1.2.qvsx');
  file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  await saveSession(app, session);
  expect(levels(await reopen('Song v1.1.qvsx'))).toEqual(['0.25']);
  expect(levels(await reopen('Song v1.2.qvsx'))).toEqual(['0.90']);
});

test('restores deleted and replaced media with the next save', async () => {
  const { app, session, insert, reopen } = await open();
  const { fs } = globalThis.ombrix!;
  session.rename('Song.qvsx');
  await insert(0.25);
  await insert(0.5);
  await saveSession(app, session);
  await fs.discard!(`${folder}/Song_Media/Voice.wav`);
  await fs.write(`${folder}/Song_Media/Voice 2.wav`, new Blob(['Another tab wrote this']));
  await saveSession(app, session);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25', '0.50']);
});

test('reports truncated media', async () => {
  const { app, session, insert, reopen } = await open();
  const { fs } = globalThis.ombrix!;
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  const path = `${folder}/Song_Media/Voice.wav`;
  const whole = await (await fs.read(path)).arrayBuffer();
  await fs.write(path, new Blob([whole.slice(0, 8000)]));
  const notify = vi.spyOn(app, 'notify');
  await reopen('Song.qvsx');
  expect(notify).toHaveBeenCalledWith('"Voice.wav" is incomplete: its end is missing.');
});

test('saves sessions with a common media folder concurrently', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Ep.1.qvsx');
  const other = app.addDocument(new SessionDocument({ name: 'Ep.2.qvsx' }));
  for (const [to, level] of [[session, 0.25] as const, [other, 0.5] as const]) {
    for (const name of ['Voice.wav', 'Bass.wav']) await insert(level, name, to);
  }
  await Promise.all([saveSession(app, session), saveSession(app, other)]);
  expect(levels(await reopen('Ep.1.qvsx'))).toEqual(['0.25', '0.25']);
  expect(levels(await reopen('Ep.2.qvsx'))).toEqual(['0.50', '0.50']);
});

test('asks before it replaces a session that another tab was saving', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  let end = () => {};
  await new Promise((resolve) => {
    void navigator.locks.request(`quavelle-media ${folder}/Song_Media`, () => {
      resolve(null);
      return new Promise<void>((resolve) => (end = resolve));
    });
  });
  const saving = saveSession(app, session);
  await globalThis.ombrix!.fs.write(`${folder}/Song.qvsx`, 'newer');
  end();
  await page.getByRole('dialog', { name: 'Replace Newer File?' }).getByText('Cancel').click();
  expect(await saving).toBe(false);
});

test('keeps a file that another tab has stored during a save, and writes its own beside it', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  const file = await insert(0.25);
  await saveSession(app, session);
  file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  const { fs } = globalThis.ombrix!;
  const { writeAll } = fs;
  const path = `${folder}/Song_Media/Voice.wav`;
  vi.spyOn(fs, 'writeAll').mockImplementationOnce(async (files) => {
    await fs.write(path, 'from another tab');
    return writeAll!(files);
  });
  expect(await saveSession(app, session)).toBe(true);
  expect(await (await fs.read(path)).text()).toBe('from another tab');
  expect([file.dirty, file.source.path]).toEqual([false, path.replace('Voice', 'Voice 2')]);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.90']);
});

test('plays the version of another tab after unsaved edits were discarded', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  const file = await insert(0.25);
  await saveSession(app, session);
  file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  const path = `${folder}/Song_Media/Voice.wav`;
  const sound = app.files!.encodeWav([new Float32Array(4800).fill(0.5)], 48_000);
  await globalThis.ombrix!.fs.write(path, sound);
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  expect([levels(session), session.dirty]).toEqual([['0.50'], false]);
});

test('saves open media with their session, and moves them to another version', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  const mediaOf = (opened: SessionDocument) =>
    app.documents.find(({ id }) => id === [...opened.pool.values()][0].docId) as AudioDocument;

  const opened = await reopen('Song.qvsx');
  const file = mediaOf(opened);
  const markers = [createMarker({ name: 'Verse', start: 100 })];
  file.apply('Edit', { ...file.state, markers, channels: [createChannel(4800, () => 0.9)] });
  opened.rename('Album.qvsx');
  await saveSession(app, opened, { saveAs: true });
  expect(file.dirty).toBe(false);
  file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => 0.8)] });
  await saveDocument(app, file);
  await saveSession(app, opened);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25']);
  const album = await reopen('Album.qvsx');
  expect(levels(album)).toEqual(['0.80']);
  expect(mediaOf(album).state.markers).toMatchObject([{ name: 'Verse' }]);
});

test.each([
  ['from their clip', (app: App) => app.commands.run('clip.editSource')],
  [
    'from the storage',
    (app: App) => app.files!.openItems([{ name: 'Voice.wav', path: `${folder}/Song_Media/Voice.wav` }]),
  ],
])('links media to their session again when they are reopened %s', async (_, openAgain) => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  const opened = await reopen('Song.qvsx');
  const [{ id, sourceId }] = opened.state.clips;
  const mediaOf = () =>
    app.documents.find((file) => file.id === opened.pool.get(sourceId)!.docId) as AudioDocument;
  const file = mediaOf();
  file.apply('Marker', { ...file.state, markers: [createMarker({ name: 'Verse', start: 100 })] });
  await saveDocument(app, file);
  await app.closeDocument(file);

  app.activate(opened);
  opened.selectClips([id]);
  await openAgain(app);
  const again = mediaOf();
  expect([again.state.markers.length, again.source.path]).toEqual([1, `${folder}/Song_Media/Voice.wav`]);
  again.apply('Louder', { ...again.state, channels: [createChannel(4800, () => 0.9)] });
  expect(levels(opened)).toEqual(['0.90']);
});

test.each([false, true])(
  'reverts to the stored version of a file that is closed without saving (recovered: %s)',
  async (recovered) => {
    const { app, session, insert, reopen } = await open();
    session.rename('Song.qvsx');
    await insert(0.25);
    await saveSession(app, session);
    const opened = await reopen('Song.qvsx');
    const { state } = opened;
    const file = app.documents.find(({ kind }) => kind === 'audio') as AudioDocument;
    file.apply('Edit', { ...file.state, channels: [createChannel(1000, () => 0.9)] });
    if (recovered) file.savedState = null;
    expect([levels(opened), opened.length, opened.dirty]).toEqual([['0.90'], 1000, true]);
    const closing = app.closeDocument(file);
    await page.getByRole('button', { name: "Don't Save" }).click();
    await closing;
    await opened.whenSettled();
    expect([levels(opened), opened.state === state, opened.dirty]).toEqual([['0.25'], true, false]);
    const [again] = (await app.files!.openItems([
      { name: 'Voice.wav', path: `${folder}/Song_Media/Voice.wav` },
    ])) as AudioDocument[];
    expect(again.state.channels[0].toArray(0, 1)).toEqual(new Float32Array([0.25]));
  },
);

test('keeps edits that were saved with the session when their file is closed without saving', async () => {
  const { app, session } = await open();
  session.rename('Song.qvsx');
  const sound = app.files!.encodeWav([new Float32Array(4800).fill(0.25)], 48_000);
  const [file] = (await app.files!.openItems([new File([sound], 'Voice.wav')])) as AudioDocument[];
  await insertDocs(app, session, [file]);
  const edit = (level: number) => {
    const markers = [createMarker({ name: `Level ${level}`, start: 0 })];
    file.apply('Edit', { ...file.state, markers, channels: [createChannel(4800, () => level)] });
  };
  edit(0.5);
  await saveSession(app, session);
  edit(0.9);
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  expect([levels(session), session.dirty]).toEqual([['0.50'], false]);
  const source = session.pool.get(session.state.clips[0].sourceId)!;
  expect(openSource(app, session, source).state.markers).toMatchObject([{ name: 'Level 0.5' }]);
});

test.each([
  { discarded: 'the undo of an edit', sampleRate: 48_000 },
  { discarded: 'the undo of an edit', sampleRate: 44_100 },
  { discarded: 'an edit after another save', sampleRate: 48_000, savesAgain: true },
])('a saved session keeps its sound when $discarded is discarded at $sampleRate Hz', async (row) => {
  const { app, session } = await open();
  const { sampleRate, savesAgain } = row;
  const source = { type: 'ombrix', path: `${folder}/Voice.wav` } as const;
  const file = openAudio(app, [createChannel(4800, () => 0.25)], { name: 'Voice.wav', sampleRate, source });
  await insertDocs(app, session, [file]);
  await saveSession(app, session);
  const saved = levels(session);
  const edit = (level: number) =>
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => level)] });
  edit(0.5);
  await session.whenSettled();
  await saveDocument(app, file);
  file.history.undo();
  await session.whenSettled();
  if (savesAgain) {
    await saveSession(app, session);
    edit(0.9);
  }
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  expect([levels(session), session.dirty]).toEqual([saved, false]);
});

test.each([48_000, 44_100])(
  'keeps edits at %i Hz that are being saved with the session when their file is closed',
  async (sampleRate) => {
    const { app, session } = await open();
    const source = { type: 'ombrix', path: `${folder}/Voice.wav` } as const;
    const file = openAudio(app, [createChannel(4800, () => 0.25)], { sampleRate, source });
    await insertDocs(app, session, [file]);
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => 0.5)] });
    const saving = saveSession(app, session);
    await app.closeDocument(file, { force: true });
    await saving;
    await nextFrames(1);
    await session.whenSettled();
    const [{ sourceId }] = session.state.clips;
    const [channel] = session.pool.get(sourceId)!.channels;
    expect([channel.toArray(2000, 2001)[0].toFixed(2), session.dirty]).toEqual(['0.50', false]);
  },
);

test('stays unsaved while a take that was saved as another file differs from its media', async () => {
  const { app, session, insert } = await open();
  const file = await insert(0.25);
  await saveSession(app, session);
  const edit = (level: number) =>
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => level)] });
  edit(0.5);
  file.source = { type: 'ombrix', path: `${folder}/Interview.wav` };
  await saveDocument(app, file);
  edit(0.9);
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  expect([levels(session), session.dirty]).toEqual([['0.50'], true]);
});

test('reverts a file that was deleted to its last save when later edits are discarded', async () => {
  const { app, session, insert } = await open();
  const file = await insert(0.25);
  const edit = (level: number) =>
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => level)] });
  edit(0.5);
  file.source = { type: 'ombrix', path: `${folder}/Deleted.wav` };
  file.markSaved();
  edit(0.9);
  await markMissingFiles(app);
  await app.closeDocument(file, { force: true });
  await session.whenSettled();
  expect(levels(session)).toEqual(['0.50']);
});

test('a session stays unsaved when its deleted media file is closed', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  const file = await insert(0.25);
  await saveSession(app, session);
  await app.closeDocument(session);
  await globalThis.ombrix!.fs.discard!(file.source.path!);
  await markMissingFiles(app);
  const item = { name: 'Song.qvsx', path: `${folder}/Song.qvsx` };
  const [opened] = (await app.files!.openItems([item])) as SessionDocument[];
  await app.closeDocument(file, { force: true });
  await opened.whenSettled();
  expect(opened.dirty).toBe(true);
});

test('stores takes with their session on Save All, without asking for a path', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  const take = await insert(0.25);
  take.markSaved(null);
  await app.commands.run('file.saveAll');
  expect([take.dirty, take.source.path]).toEqual([false, `${folder}/Song_Media/Voice.wav`]);
});

test('marks only those takes as saved that the session plays', async () => {
  const { app, session, insert } = await open();
  const [take, other] = [await insert(0.25), await insert(0.5)];
  for (const file of [take, other]) file.markSaved(null);
  session.apply('Delete', { ...session.state, clips: session.state.clips.slice(0, 1) });
  await saveSession(app, session);
  expect([take.dirty, other.dirty]).toEqual([false, true]);
  const edit = (level: number) =>
    take.apply('Level', { ...take.state, channels: [createChannel(4800, () => level)] });
  edit(0.9);
  const { writeAll } = globalThis.ombrix!.fs;
  vi.spyOn(globalThis.ombrix!.fs, 'writeAll').mockImplementationOnce((files) => {
    edit(0.8);
    return writeAll!(files);
  });
  await saveSession(app, session);
  expect([take.dirty, session.dirty]).toEqual([true, true]);
  await saveSession(app, session);
  expect([take.dirty, session.dirty]).toEqual([false, false]);
});

test('keeps the stored session if the storage is full, and offers a download', async () => {
  const { app, session, insert, reopen } = await open();
  const { fs } = globalThis.ombrix!;
  session.rename('Song.qvsx');
  const files: AudioDocument[] = [await insert(0.25), await insert(0.5)];
  const full = vi.spyOn(fs, 'writeAll').mockRejectedValue(new Error('No room'));
  const offer = page.getByRole('dialog', { name: 'Download Instead?' });
  const saving = saveSession(app, session).catch((error: Error) => error.message);
  await offer.getByRole('button', { name: 'Cancel' }).click();
  expect([await saving, session.dirty]).toEqual(['No room', true]);
  expect(await fs.readdir(folder)).toEqual([]);

  const again = saveSession(app, session);
  await offer.getByRole('button', { name: 'Download' }).click();
  expect([await again, session.dirty]).toEqual([true, false]);
  full.mockRestore();
  await saveSession(app, session);
  expect((await fs.readdir(`${folder}/Song_Media`)).map(({ name }) => name)).toHaveLength(2);

  for (const file of files) {
    file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  }
  // The quota is exceeded in the middle of the transaction.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this, row, key) {
    if (String(key).endsWith('.qvsx')) throw new DOMException('', 'QuotaExceededError');
    return putRow.call(this, row, key);
  });
  const failing = saveSession(app, session).catch(() => false);
  await offer.getByRole('button', { name: 'Cancel' }).click();
  expect([await failing, session.dirty]).toEqual([false, true]);
  put.mockRestore();
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25', '0.50']);
});

test('keeps the stored session when a save is cancelled, and discards staged data', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  const file = await insert(0.25);
  await saveSession(app, session);
  file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  const { fs } = globalThis.ombrix!;
  const { stage } = fs;
  const discard = vi.fn();
  vi.spyOn(fs, 'stage').mockImplementation(async (data) => {
    const progress = page.getByRole('dialog', { name: 'Saving Song.qvsx' });
    await progress.getByRole('button', { name: 'Cancel' }).click();
    const staged = await stage!(data);
    return { ...staged, discard: discard.mockImplementation(staged.discard) };
  });
  expect([await saveSession(app, session), session.dirty]).toEqual([false, true]);
  expect(discard).toHaveBeenCalledOnce();
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25']);
});

test('deletes backups and retries if the storage is full', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  const freeQuota = vi.fn(async () => true);
  app.sessionBackup = { freeQuota } as unknown as App['sessionBackup'];
  const stage = vi
    .spyOn(globalThis.ombrix!.fs, 'stage')
    .mockRejectedValueOnce(new DOMException('', 'DataError'));
  expect(await saveSession(app, session)).toBe(true);
  expect([freeQuota, stage].map((spy) => spy.mock.calls.length)).toEqual([1, 2]);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25']);
});

test('waits for the render of a clip that was stretched while the path was chosen', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  const { findSavePlace } = globalThis.ombrix!.ui;
  vi.spyOn(globalThis.ombrix!.ui, 'findSavePlace').mockImplementation((name) => {
    stretchFirstClip(app, session);
    return findSavePlace!(name);
  });
  await saveSession(app, session);
  expect([session.renders!.busy, session.dirty]).toEqual([false, false]);
  const played = ({ pool, state }: SessionDocument) =>
    pool.get(state.clips[0].sourceId)!.channels[0].toArray();
  expect(played(await reopen('Song.qvsx'))).toEqual(played(session));
});

test('renders a stretched clip again if its original was edited while the session was closed', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  stretchFirstClip(app, session);
  await saveSession(app, session);
  for (const document of app.documents) await app.closeDocument(document, { force: true });

  const path = `${folder}/Song_Media/Voice.wav`;
  const [file] = (await app.files!.openItems([{ name: 'Voice.wav', path }])) as AudioDocument[];
  file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => 0.9)] });
  await saveDocument(app, file);
  const opened = await reopen('Song.qvsx');
  await opened.renders!.whenIdle();
  const [{ sourceId }] = opened.state.clips;
  expect(opened.pool.get(sourceId)!.channels[0].toArray(3600, 3601)[0]).toBeCloseTo(0.9, 1);

  // An edited render stays, since it can't be repeated.
  await saveSession(app, opened);
  const render = opened.pool.get(sourceId)!.stored!.path!;
  for (const document of app.documents) await app.closeDocument(document, { force: true });
  for (const [place, level] of [[render, 0.3] as const, [path, 0.6] as const]) {
    const [edited] = (await app.files!.openItems([{ name: 'Voice.wav', path: place }])) as AudioDocument[];
    edited.apply('Edit', { ...edited.state, channels: [createChannel(edited.length, () => level)] });
    await saveDocument(app, edited);
  }
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.30']);
});

test.each([
  { how: 'with its session', save: (app: App, session: SessionDocument) => saveSession(app, session) },
  { how: 'alone', save: (app: App, _: SessionDocument, file: AudioDocument) => saveDocument(app, file) },
  { how: 'in an archive', save: (_: App, session: SessionDocument) => buildSessionZip(session) },
])('keeps an edited stretch that was saved $how when its original is edited later', async ({ save }) => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  stretchFirstClip(app, session);
  await saveSession(app, session);
  let opened = await reopen('Song.qvsx');
  const saved = await save(app, opened, editSource(app, opened, opened.state.clips[0].sourceId, 0.3));
  opened = await reopen('Song.qvsx');
  if (saved instanceof Blob) {
    await app.closeDocument(opened, { force: true });
    [opened] = (await app.files!.openItems([new File([saved], 'Song.zip')])) as SessionDocument[];
  }
  editSource(app, opened, opened.state.clips[0].stretch!.sourceId, 0.6);
  await opened.whenSettled();
  expect(levels(opened)).toEqual(['0.30']);
});

test.each([
  ['stretch', stretchFirstClip],
  ['remix', remixFirstClip],
])('reports an edited %s whose file is missing, and never renders it again', async (_, derive) => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  derive(app, session);
  await session.whenSettled();
  const [{ sourceId }] = session.state.clips;
  editSource(app, session, sourceId, 0.3);
  await saveSession(app, session);
  const { name, stored } = session.pool.get(sourceId)!;
  const { fs } = globalThis.ombrix!;
  const file = await fs.read(stored!.path!);
  await fs.discard!(stored!.path!);
  const notify = vi.spyOn(app, 'notify');
  const opened = await reopen('Song.qvsx');
  expect(notify.mock.lastCall![0]).toContain(`1 media file could not be found: ${name}.`);
  expect(missingSources(opened).map(({ id }) => id)).toEqual([sourceId]);
  editSource(app, opened, [...opened.pool.keys()][0], 0.6);
  await opened.whenSettled();
  expect(levels(opened)).toEqual([undefined]);
  await saveSession(app, opened);
  await fs.write(stored!.path!, file);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.30']);
});

test('keeps a remix whose music was cut, even after its session was reopened', async () => {
  const { app, session, reopen } = await open();
  session.rename('Song.qvsx');
  const song = createChannel(4800, (i) => i / 4800);
  const music = openAudio(app, [song], { name: 'Music.wav' });
  await insertDocs(app, session, [music]);
  remixFirstClip(app, session);
  await saveSession(app, session);
  music.apply('Cut', { ...music.state, channels: [song.slice(1200, 4800)] });
  await saveDocument(app, music);
  expect(levels(session)).toEqual(['0.50']);
  const opened = await reopen('Song.qvsx');
  expect(levels(opened)).toEqual(['0.50']);

  // From now on, the session only knows the shortened music.
  await saveSession(app, opened);
  const soften = async (file: AudioDocument) => {
    file.apply('Soften', { ...file.state, channels: [createChannel(3600, () => 0.1)] });
    await saveDocument(app, file);
  };
  const isMusic = ({ name }: { name: string }) => name === 'Music.wav';
  await soften(app.documents.find(isMusic) as AudioDocument);
  expect(levels(opened)).toEqual(['0.50']);
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.50']);
});

test('keeps edits during a save unsaved, of the session and of its audio', async () => {
  const { app, session, insert } = await open();
  const file: AudioDocument = await insert(0.25);
  const { writeAll } = globalThis.ombrix!.fs;
  vi.spyOn(globalThis.ombrix!.fs, 'writeAll').mockImplementation((files) => {
    if (files.length > 1) session.apply('Tempo', { ...session.state, tempo: 99 });
    return writeAll!(files);
  });
  await saveSession(app, session);
  expect(session.dirty).toBe(true);
  await saveSession(app, session);
  expect(session.dirty).toBe(false);
  const louder = [createChannel(4800, () => 0.9)];
  file.apply('Louder', { ...file.state, channels: louder });
  expect(session.dirty).toBe(true);
  file.history.undo();
  expect(session.dirty).toBe(false);
});

test('keeps the link to an unreadable file in all copies of the session', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await insert(0.5);
  await saveSession(app, session);
  const { read } = globalThis.ombrix!.fs;
  const failing = vi.spyOn(globalThis.ombrix!.fs, 'read').mockImplementation((path, ...options) => {
    return path.endsWith('Voice 2.wav') ? Promise.reject(new Error('Offline')) : read(path, ...options);
  });
  const opened = await reopen('Song.qvsx');
  expect(levels(opened)).toEqual(['0.25', undefined]);
  await saveSession(app, opened);
  opened.rename('Album.qvsx');
  await saveSession(app, opened, { saveAs: true });
  const medley = app.addDocument(new SessionDocument({ name: 'Medley.qvsx' }));
  await pasteIntoSession(app, medley, copySessionClips(opened, opened.state.clips));
  await saveSession(app, medley);
  failing.mockRestore();
  for (const name of ['Song.qvsx', 'Album.qvsx', 'Medley.qvsx'])
    expect(levels(await reopen(name))).toEqual(['0.25', '0.50']);
});

test('opens a session and its media once if it is opened twice concurrently', async () => {
  const { app, session, insert } = await open();
  session.rename('Song.qvsx');
  await insert(0.25);
  await saveSession(app, session);
  for (const document of app.documents) await app.closeDocument(document, { force: true });
  const item = { name: 'Song.qvsx', path: `${folder}/Song.qvsx` };
  await Promise.all([app.files!.openItems([item]), app.files!.openItems([item])]);
  expect(app.documents.map(({ name }) => name).sort()).toEqual(['Song.qvsx', 'Voice.wav']);
});

test('packs a session with its media, and reports missing ones when the archive is opened', async () => {
  const { app, session, insert } = await open();
  session.rename('Song');
  await insert(0.25, 'a/b:c.mp3');
  for (const name of ['Two.wav', 'Three.wav', 'Four.wav', 'Five.wav']) await insert(0.5, name);
  const files = await readZip(await buildSessionZip(session));
  expect([...files.keys()].slice(0, 2)).toEqual(['Song.qvsx', 'Song_Media/a_b_c.wav']);
  expect(files.get('Song_Media/a_b_c.wav')!.size).toBe(44 + 4800 * 4);

  const entries = [...files].slice(0, 2).map(([name, data]) => ({ name, data }));
  const notify = vi.spyOn(app, 'notify');
  const archive = new File([await writeZip(entries)], 'Song.zip');
  const [opened] = (await app.files!.openItems([archive])) as SessionDocument[];
  expect(notify.mock.lastCall![0]).toBe(
    '4 media files could not be found: Two.wav, Three.wav, Four.wav.... Those clips are offline.',
  );
  expect(levels(opened)).toEqual(['0.25', undefined, undefined, undefined, undefined]);
  expect(opened.state).toEqual(session.state);
});

test('reports an archive that is compressed, damaged or has the session in a folder', async () => {
  const { app, session, insert } = await open();
  session.rename('Song');
  await insert(0.25);
  const [text, media] = [...(await readZip(await buildSessionZip(session)))];
  const notify = vi.spyOn(app, 'notify');
  const openArchive = async (change: (bytes: Uint8Array) => void, folder = '') => {
    const entries = [text, media].map(([name, data]) => ({ name: folder + name, data }));
    const bytes = new Uint8Array(await (await writeZip(entries)).arrayBuffer());
    change(bytes);
    await app.files!.openItems([new File([bytes], 'Song.zip')]);
    return notify.mock.lastCall![0];
  };
  expect(await openArchive(() => {}, 'Song/')).toContain('lies in a folder');
  // The compression method is 10 bytes into each directory entry.
  const directoryOf = (bytes: Uint8Array) => new DataView(bytes.buffer).getUint32(bytes.length - 6, true);
  expect(await openArchive((bytes) => (bytes[directoryOf(bytes) + 10] = 8))).toContain('is compressed');
  expect(await openArchive((bytes) => (bytes[directoryOf(bytes) - 1] ^= 1))).toContain('is damaged');
});

test('finds media that were selected together with their session, and saves them beside it', async () => {
  const { app, session, insert, reopen } = await open();
  session.rename('Song');
  await insert(0.25, 'Jörg.wav');
  const items = [];
  for (const [path, data] of await readZip(await buildSessionZip(session))) {
    // As macOS normalizes names.
    const name = path.split('/').at(-1)!.normalize('NFD');
    items.push(await globalThis.ombrix!.fs.write(`/Imports/${crypto.randomUUID()}/${name}`, data));
  }
  const [opened] = (await app.files!.openItems(items)) as SessionDocument[];
  expect(levels(opened)).toEqual(['0.25']);
  await saveSession(app, opened, { saveAs: true });
  expect(levels(await reopen('Song.qvsx'))).toEqual(['0.25']);
});
