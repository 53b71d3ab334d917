import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { Autosave } from '../../files/autosave/autosave';
import { buildAutosaveRecord } from '../../files/autosave/record';
import { offerRecovery, registerAutosave } from '../../files/autosave/registration';
import { SampleFiles } from '../../files/autosave/sample-files';
import { AutosaveStore } from '../../files/autosave/store';
import { registerFiles } from '../../files/registration';
import { reportStoredFile } from '../../files/replaced-files';
import { saveDocument } from '../../files/save';
import { installLocalSdk } from '../../host/local-sdk';
import { registerRecording } from '../../recording/registration';
import { SessionDocument } from '../../session/document';
import { updateTrack } from '../../session/edits/tracks';
import { insertDocs } from '../../session-work/media/insert';
import { clipStretcher } from '../../session-work/renders/stretcher';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { saveSession } from '../files/save';
import { replaceSourceAudio, showSession } from '../test-session';
import { showRestoreSessionsDialog } from './dialogs';
import { type BackupManifest, offerableBackups } from './manifest';
import { SessionBackup } from './session-backup';
import { BackupStore } from './store';

const store = new BackupStore();

beforeEach(async () => {
  // Queued behind manifests of the previous test. If their folder is deleted meanwhile, Chromium keeps it locked.
  await store.writeManifest({ key: 'none' } as BackupManifest, { replaces: true });
  const root = await navigator.storage.getDirectory();
  await root.removeEntry('quavelle-session-backups', { recursive: true }).catch(() => {});
});

async function mediaFiles(): Promise<string[]> {
  const root = await navigator.storage.getDirectory();
  const folder = await (await root.getDirectoryHandle('quavelle-session-backups')).getDirectoryHandle(
    'media',
  );
  const names: string[] = [];
  for await (const name of folder.keys()) names.push(name);
  return names;
}

async function open(tab: string) {
  const { app, session } = await showSession({ id: 'a' });
  // The App's backups would interfere whenever the page is hidden, and on a busy machine.
  vi.spyOn(app.sessionBackup!, 'run').mockResolvedValue();
  const backups = new SessionBackup(app, store, tab);
  // Otherwise, it would run whenever the page is hidden, such as by tests of other files.
  onTestFinished(() => app.prefs.set('sessionBackup', false));
  const change = (tempo: number) => session.apply('Tempo', { ...session.state, tempo });
  return { app, session, backups, change };
}

test('shares unchanged audio between backups, and keeps only the newest ones', async () => {
  const { app, session, backups, change } = await open('one');
  await backups.run();
  expect(await backups.list()).toEqual([]);
  for (let tempo = 61; tempo <= 71; tempo++) {
    change(tempo);
    await backups.run();
  }
  const kept = await backups.list();
  expect(kept.map(({ text }) => JSON.parse(text).session.tempo)).toEqual([
    71, 70, 69, 68, 67, 66, 65, 64, 63, 62,
  ]);
  expect(await mediaFiles()).toHaveLength(1);
  const [{ sourceId }] = session.state.clips;
  replaceSourceAudio(session, sourceId, [createChannel(100, () => 0.1)]);
  change(72);
  await backups.run();
  expect(await mediaFiles()).toHaveLength(2);
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  app.prefs.set('sessionBackupMax', 1);
  change(73);
  await backups.run();
  now.mockRestore();
  expect(await mediaFiles()).toHaveLength(1);
});

test('deletes older backups if the storage is full', async () => {
  const { session, backups, change } = await open('promised');
  for (const tempo of [61, 62, 63, 64]) {
    const write = vi.spyOn(store, 'writeMedia');
    if (tempo === 64) write.mockRejectedValueOnce(new DOMException('No space', 'QuotaExceededError'));
    replaceSourceAudio(session, session.state.clips[0].sourceId, [createChannel(48_000, () => 0.1)]);
    change(tempo);
    await backups.run();
  }
  expect((await backups.list()).map(({ text }) => JSON.parse(text).session.tempo)).toEqual([64, 63]);
});

test('deletes no backup while the user chooses one', async () => {
  const { app, session, backups, change } = await open('chosen');
  app.sessionBackup = backups;
  app.prefs.set('sessionBackupMax', 1);
  const [{ sourceId }] = session.state.clips;
  change(61);
  await backups.run();
  const choosing = app.commands.run('file.restoreBackup');
  const button = page.getByRole('button', { name: 'Open', exact: true });
  await expect.element(button).toBeVisible();
  for (const tempo of [62, 63]) {
    replaceSourceAudio(session, sourceId, [createChannel(48_000, () => 0.1)]);
    change(tempo);
    await backups.run();
  }
  await button.click();
  await choosing;
  const restored = app.active as SessionDocument;
  expect([restored.state.tempo, levels(restored)]).toEqual([61, ['0.50']]);
});

test('restores an unsaved session of a closed tab with its audio, and offers it once', async () => {
  const left = await open('left');
  left.change(90);
  await left.backups.run();
  const { app, backups } = await open('next');
  const [manifest, ...others] = await backups.check();
  expect(others).toEqual([]);
  const restored = await backups.restore(manifest);
  const { state, pool } = restored;
  expect([state.tempo, restored.dirty]).toEqual([90, true]);
  expect(pool.get(state.clips[0].sourceId)!.channels[0].toArray(0, 1)[0]).toBe(0.5);
  expect(app.active).toBe(restored);
  await backups.markOffered([manifest]);
  expect(await backups.check()).toEqual([]);
});

/** The backups that the next page offers if all open ones crash now. */
const leftBehind = async () => offerableBackups(await store.list(), new Set()).map(({ key }) => key);

test('does not offer a restored session again after it was saved', async () => {
  const left = await open('left');
  left.change(90);
  await left.backups.run();
  const { backups } = await open('next');
  const [manifest] = await backups.check();
  const restored = await backups.restore(manifest, { afterCrash: true });
  expect(await leftBehind()).toEqual([manifest.key]);
  restored.markSaved(restored.state);
  await expect.poll(leftBehind).toEqual([]);
  await store.remove(manifest.key);
  await backups.markOffered([manifest]);
  expect(await backups.list()).toEqual([]);
});

test('offers a session that was changed by undo after it was saved', async () => {
  const { session, backups, change } = await open('undone');
  change(90);
  await backups.run();
  change(91);
  session.markSaved();
  await expect.poll(leftBehind).toEqual([]);
  session.history.undo();
  await backups.run();
  const [newest] = await backups.list();
  expect([JSON.parse(newest.text).session.tempo, await leftBehind()]).toEqual([90, [newest.key]]);
});

test('expires a backup only after it was offered', async () => {
  const left = await open('left');
  left.change(90);
  await left.backups.run();
  const { backups } = await open('next');
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 40 * 86_400_000);
  const offered = await backups.check();
  expect(offered).toHaveLength(1);
  await backups.markOffered(offered);
  await backups.check();
  now.mockRestore();
  expect(await backups.list()).toEqual([]);
});

test('offers a restored session once after another crash', async () => {
  const left = await open('left');
  left.change(90);
  await left.backups.run();
  const { app, backups } = await open('next');
  const offered = await backups.check();
  // As if a stretched clip of the session was still being rendered.
  const later = vi.spyOn(backups, 'run').mockResolvedValue();
  const restoring = showRestoreSessionsDialog(app, backups, offered);
  await page.getByRole('button', { name: 'Restore', exact: true }).click();
  expect(await restoring).toHaveLength(1);
  later.mockRestore();
  expect([await leftBehind(), await backups.check()]).toEqual([[offered[0].key], []]);
  await backups.run();
  const [newest] = await backups.list();
  expect([await leftBehind(), newest.tab]).toEqual([[newest.key], 'next']);
});

test('offers unsaved files before sessions after a crash', async () => {
  const { app, backups, change } = await open('crashed');
  change(90);
  await backups.run();
  const file = openAudio(app, [createChannel(100, () => 0.5)]);
  file.apply('Change', { ...file.state, meta: { title: 'T' } });
  await new Autosave(app, new AutosaveStore(), 'crashed', 1e6).run();

  const next = await open('next');
  registerAutosave(next.app);
  const offer = offerRecovery(next.app);
  for (const name of ['Recover Unsaved Audio', 'Restore Multitrack Sessions']) {
    await page.getByRole('dialog', { name }).getByRole('button', { name: 'Not Now' }).click();
  }
  await offer;
  expect(await next.backups.check()).toEqual([]);
  await next.app.sessionBackup!.run();
});

test('keeps a backup that another tab is writing', async () => {
  await store.list();
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle('quavelle-session-backups');
  await folder.getFileHandle('other-a-1.json', { create: true });
  expect(await store.list()).toEqual([]);
  await expect(folder.getFileHandle('other-a-1.json')).resolves.toBeTruthy();
});

test('deletes incomplete files of a crashed page later', async () => {
  await store.list();
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle('quavelle-session-backups');
  const media = await folder.getDirectoryHandle('media', { create: true });
  await folder.getFileHandle('gone-a-1.json.new', { create: true });
  await media.getFileHandle('gone-a-b-1.wav', { create: true });
  await media.getFileHandle('gone-a-b-2.wav.new', { create: true });
  const { backups } = await open('next');
  await backups.check();
  expect(await mediaFiles()).toHaveLength(2);
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  await backups.check();
  now.mockRestore();
  expect(await mediaFiles()).toEqual([]);
  const left: string[] = [];
  for await (const name of folder.keys()) left.push(name);
  expect(left).toEqual(['media']);
});

test('keeps backups of saved and closed sessions until the storage is full, without offering them', async () => {
  const saved = await open('saved');
  saved.change(90);
  await saved.backups.run();
  saved.session.markSaved();
  const closed = await open('closed');
  closed.change(91);
  await closed.backups.run();
  await closed.app.closeDocument(closed.session, { force: true });
  const { backups } = await open('next');
  await expect.poll(() => backups.check()).toEqual([]);
  expect(await backups.list()).toHaveLength(2);
  expect(await backups.freeQuota()).toBe(true);
  expect([await backups.list(), await mediaFiles()]).toEqual([[], []]);
});

test('backs up edited audio of an unchanged session', async () => {
  const { session, backups, change } = await open('edited');
  change(90);
  await backups.run();
  const [{ sourceId }] = session.state.clips;
  replaceSourceAudio(session, sourceId, [createChannel(48_000, () => 0.25)]);
  await backups.run();
  await backups.run();
  const [newest, ...older] = await backups.list();
  expect(older).toHaveLength(1);
  const { pool } = await backups.restore(newest);
  expect(pool.get(sourceId)!.channels[0].toArray(0, 1)[0]).toBe(0.25);
});

/** A page with autosave and a storage for this test. */
async function openStored(tab: string) {
  const opened = await open(tab);
  const { app } = opened;
  registerFiles(app);
  app.autosave = new Autosave(app, new AutosaveStore(), tab, 1e6);
  const openFile = (name: string, level: number) =>
    openAudio(app, [createChannel(4800, () => level)], { name });
  return { ...opened, openFile };
}

const path = '/local-device/Quavelle/Song.qvsx';
const levels = ({ state, pool }: SessionDocument) =>
  state.clips.map(({ sourceId }) => pool.get(sourceId)!.channels[0].toArray(0, 1)[0].toFixed(2));

test.each([
  ['at its path', 0],
  ['even if the clock was set back', -3_600_000],
])('restores a session with the newest audio of each file after a crash, %s', async (_, shift) => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const left = await openStored('left');
  const { app, session } = left;
  session.rename('Song.qvsx');
  const files = [
    left.openFile('Voice.wav', 0.1),
    left.openFile('Bass.wav', 0.2),
    left.openFile('Take.wav', 0.3),
  ];
  await insertDocs(app, session, files.slice(0, 2));
  await saveSession(app, session);
  await insertDocs(app, session, files.slice(2));
  const louder = (file: AudioDocument, level: number) =>
    file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => level)] });
  louder(files[2], 0.35);
  await left.backups.backup(session);
  for (const file of files.slice(1)) louder(file, 0.9);
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + shift);
  await app.autosave!.run();
  now.mockRestore();

  const next = await openStored('next');
  const copies = await next.app.autosave!.check();
  await next.app.autosave!.recover(copies.filter((copy) => copy.session === 'left'));
  const [manifest] = await next.backups.check();
  const restored = await next.backups.restore(manifest, { afterCrash: true });
  expect(levels(restored)).toEqual(['0.50', '0.10', '0.90', '0.90']);
  const names = next.app.documents.map(({ name }) => name);
  expect([new Set(names).size, names.length]).toEqual([6, 6]);
  const write = vi.spyOn(globalThis.ombrix!.fs, 'writeAll');
  await saveSession(next.app, restored);
  const folder = '/local-device/Quavelle/Song_Media';
  const written = write.mock.lastCall![0].map((file) => file.path);
  expect(written.sort()).toEqual([path, `${folder}/Bass.wav`, `${folder}/Take.wav`]);
  expect(next.app.documents.filter(({ dirty }) => dirty)).toEqual([]);
});

test('restores an edited stretch after a crash', async () => {
  const { app, session, backups } = await open('left');
  clipStretcher(app, session).apply('Stretch Clip', ['a'], { mode: 'realtime', ratio: 1.5 });
  await session.whenSettled();
  replaceSourceAudio(session, session.state.clips[0].sourceId, [createChannel(72_000, () => 0.3)]);
  await backups.run();
  const next = await open('next');
  const [manifest] = await next.backups.check();
  const restored = await next.backups.restore(manifest, { afterCrash: true });
  replaceSourceAudio(restored, restored.state.clips[0].stretch!.sourceId, [createChannel(48_000, () => 0.9)]);
  await restored.whenSettled();
  expect(levels(restored)).toEqual(['0.30']);
});

test.each([
  ['the session', '0.50', false],
  ['the file, as a download', '0.60', true],
])(
  'a recovered file that is closed without saving goes back to what was saved with %s',
  async (_, level, downloads) => {
    document.documentElement.dataset.fabrinApp = crypto.randomUUID();
    installLocalSdk();
    const left = await openStored('discarded');
    const edit = (file: AudioDocument, value: number) =>
      file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => value)] });
    left.session.rename('Song.qvsx');
    const voice = left.openFile('Voice.wav', 0.1);
    await insertDocs(left.app, left.session, [voice]);
    edit(voice, 0.5);
    await saveSession(left.app, left.session);
    voice.source = { type: 'local' };
    edit(voice, 0.9);
    await left.app.autosave!.run();
    await left.backups.backup(left.session);

    const { app, backups } = await openStored('next');
    const copies = await app.autosave!.check();
    const [file] = await app.autosave!.recover(copies.filter(({ session }) => session === 'discarded'));
    const [manifest] = await backups.check();
    const restored = await backups.restore(manifest, { afterCrash: true });
    if (downloads) {
      edit(file, 0.6);
      file.source = { type: 'download' };
      file.markSaved();
      edit(file, 0.7);
    }
    await app.closeDocument(file, { force: true });
    await restored.whenSettled();
    expect(levels(restored).at(-1)).toBe(level);
  },
);

test('stores the newest audio of a file with each of two restored sessions', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const left = await openStored('shared');
  const { app, session } = left;
  const place = '/local-device/Quavelle/Voice.wav';
  const sound = app.files!.encodeWav([new Float32Array(4800).fill(0.1)], 48_000);
  await globalThis.ombrix!.fs.write(place, sound);
  const [voice] = (await app.files!.openItems([{ name: 'Voice.wav', path: place }])) as AudioDocument[];
  session.rename('Song.qvsx');
  await insertDocs(app, session, [voice]);
  await saveSession(app, session);
  const other = app.addDocument(new SessionDocument({ name: 'Other.qvsx' }));
  voice.apply('Louder', { ...voice.state, channels: [createChannel(4800, () => 0.9)] });
  await saveDocument(app, voice);
  await insertDocs(app, other, [voice]);
  await saveSession(app, other);
  left.change(90);
  other.apply('Tempo', { ...other.state, tempo: 90 });
  await left.backups.run();

  const next = await openStored('next');
  const manifests = await next.backups.check();
  await next.backups.restore(manifests[0], { afterCrash: true });
  const restored = await next.backups.restore(manifests[1], { afterCrash: true });
  expect(levels(restored)).toEqual(['0.50', '0.90']);
  await saveSession(next.app, restored);
  await next.app.closeDocument(restored);
  for (const file of openAudioDocuments(next.app)) await next.app.closeDocument(file);
  const [stored] = (await next.app.files!.openItems([{ name: 'Song.qvsx', path }])) as SessionDocument[];
  expect(levels(stored)).toEqual(['0.50', '0.90']);
});

test('shares a restored file only between sessions at the same sample rate', async () => {
  const left = await openStored('rates');
  const voice = left.openFile('Voice.wav', 0.1);
  const others = [44_100, 44_100].map((sampleRate) =>
    left.app.addDocument(new SessionDocument({ sampleRate })),
  );
  for (const session of [left.session, ...others]) {
    await insertDocs(left.app, session, [voice]);
    await left.backups.backup(session);
  }

  const { app, backups } = await openStored('next');
  for (const manifest of await backups.check()) await backups.restore(manifest, { afterCrash: true });
  const files = openAudioDocuments(app).filter(({ name }) => name.startsWith('Voice'));
  expect(files.map(({ sampleRate }) => sampleRate)).toEqual([44_100, 48_000]);
});

test.each([
  ['a recovered take', 4800, false, true],
  ['a take that was edited after the backup', 4800, true, true],
  ['the backup if the file of the take begins earlier', 4900, false, false],
])('plays %s in a restored session at another sample rate', async (_, frames, isEdited, isLinked) => {
  const key = crypto.randomUUID();
  const left = await openStored('converted');
  const { autosave } = left.app;
  const take = left.openFile('Take.wav', 0.1);
  const whole = { ...take.state, channels: [createChannel(frames, () => 0.1)] };
  const record = { ...buildAutosaveRecord(take, key, 'converted'), frames };
  await autosave!.store.write(whole, record, new SampleFiles(key));
  const copy = autosave!.copies.of(take);
  copy.origins.add(key);
  copy.state = copy.originState = take.state;
  const session = left.app.addDocument(new SessionDocument({ sampleRate: 44_100 }));
  await insertDocs(left.app, session, [take]);
  const manifest = await left.backups.backup(session);
  if (isEdited) {
    take.apply('Louder', { ...take.state, channels: [createChannel(4800, () => 0.9)] });
    await autosave!.run();
  }

  const { app, backups } = await openStored('next');
  app.sessionBackup = backups;
  const inSessions = await app.multitrack!.takesInBackups();
  const copies = (await app.autosave!.check()).filter(({ session: tab }) => tab === 'converted');
  const [file] = await app.autosave!.recover(copies.filter((copy) => !inSessions.has(copy.key)));
  const restored = await backups.restore(manifest, { afterCrash: true });
  const [source] = restored.pool.values();
  expect([file.sampleRate, source.docId === file.id]).toEqual([48_000, isLinked]);
  expect(restored.sourceLength(source.id)).toBe(4410);
});

test.each([
  ['before its session is restored', false],
  ['while it is written again', true],
])('restores a file once if the next crash happens %s', async (_, withSession) => {
  const left = await openStored('first');
  const voice = left.openFile('Voice.wav', 0.1);
  await insertDocs(left.app, left.session, [voice]);
  voice.apply('Change', { ...voice.state, meta: { title: 'T' } });
  await left.app.autosave!.run();
  await left.backups.backup(left.session);

  const restore = async (from: string, tab: string, restoresSession = true) => {
    const { app, backups } = await openStored(tab);
    const copies = await app.autosave!.check();
    await app.autosave!.recover(copies.filter(({ session }) => session === from));
    if (restoresSession) {
      const [manifest] = await backups.check();
      await backups.backup(await backups.restore(manifest, { afterCrash: true }));
      await backups.markOffered([manifest]);
    }
    return { app };
  };
  const write = AutosaveStore.prototype.write;
  let goOn = () => {};
  const waiting = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const slow = vi.spyOn(AutosaveStore.prototype, 'write').mockImplementation(async function (
    this: AutosaveStore,
    ...copy
  ) {
    await waiting;
    return write.apply(this, copy);
  });
  const next = await restore('first', 'second', withSession);
  goOn();
  await next.app.autosave!.run();
  slow.mockRestore();
  const { app } = await restore('second', 'third');
  const names = openAudioDocuments(app).map(({ name }) => name);
  expect(names.filter((name) => name.startsWith('Voice'))).toEqual(['Voice.wav']);
});

/** A session with a take on its first track, recorded from 1 s on. */
async function record(tab: string) {
  const left = await openStored(tab);
  registerRecording(left.app);
  const [{ id }] = left.session.state.tracks;
  left.session.history.amend(updateTrack(left.session.state, id, { arm: true }));
  left.session.markSaved();
  left.session.setCursor(48_000);
  await left.app.commands.run('transport.record');
  await expect.poll(() => left.app.recorder!.take?.length ?? 0).toBeGreaterThan(48_000);
  await left.app.commands.run('transport.stop');
  return { ...left, id };
}

test('links a restored file to its session again after the next crash', async () => {
  const left = await openStored('fourth');
  const piano = left.openFile('Piano.wav', 0.1);
  await insertDocs(left.app, left.session, [piano]);
  piano.apply('Change', { ...piano.state, meta: { title: 'T' } });
  await left.backups.backup(left.session);
  const next = await openStored('fifth');
  const [manifest] = await next.backups.check();
  await next.backups.restore(manifest, { afterCrash: true });
  await next.app.autosave!.run();

  const { app, backups } = await openStored('sixth');
  const copies = await app.autosave!.check();
  await app.autosave!.recover(
    copies.filter(({ session, name }) => session === 'fifth' && name === 'Piano.wav'),
  );
  await backups.restore(manifest, { afterCrash: true });
  const names = openAudioDocuments(app).map(({ name }) => name);
  expect(names.filter((name) => name.startsWith('Piano'))).toEqual(['Piano.wav']);
});

test('backs up a take immediately, and restores it on its track instead of as a file', async () => {
  const { id, ...left } = await record('recorded');
  const isBackedUp = async () =>
    (await left.backups.list()).some(({ tab, media }) => tab === 'recorded' && media.length === 2);
  await expect.poll(isBackedUp).toBe(true);

  const next = await openStored('after');
  const { app, backups } = next;
  app.sessionBackup = backups;
  const copies = (await app.autosave!.check()).filter((copy) => copy.session === 'recorded');
  const inSessions = await app.multitrack!.takesInBackups();
  expect(copies.map(({ key }) => inSessions.has(key))).toEqual([true]);
  const [manifest] = await backups.check();
  const restored = await backups.restore(manifest, { afterCrash: true });
  const [, clip] = restored.state.clips;
  expect([clip.trackId, clip.start]).toEqual([id, 48_000]);
  expect(restored.sourceLength(clip.sourceId)).toBe(left.session.sourceLength(clip.sourceId));
  const names = openAudioDocuments(app).map(({ name, dirty }) => [name, dirty]);
  expect(names).toContainEqual(['Track 1_Take.wav', true]);
});

test('restores a take with an incomplete backup as a file that its session plays', async () => {
  const full = vi.spyOn(store, 'writeMedia').mockRejectedValue(new Error('The disk is full.'));
  const left = await record('short');
  await expect.poll(async () => (await left.backups.list()).some(({ tab }) => tab === 'short')).toBe(true);
  full.mockRestore();

  const { app, backups } = await openStored('after');
  app.sessionBackup = backups;
  const inSessions = await app.multitrack!.takesInBackups();
  const copies = (await app.autosave!.check()).filter((copy) => copy.session === 'short');
  const [take] = await app.autosave!.recover(copies.filter(({ key }) => !inSessions.has(key)));
  const restored = await backups.restore((await backups.check())[0], { afterCrash: true });
  const [, { sourceId }] = restored.state.clips;
  expect(restored.pool.get(sourceId)!.docId).toBe(take.id);
  expect(restored.sourceLength(sourceId)).toBe(take.length);
});

test('keeps a version that was saved after a crash, and restores the crashed one beside it', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const item = { name: 'Song.qvsx', path };
  const edit = (app: App, level: number) => {
    const file = openAudioDocuments(app).find(({ name }) => name === 'Voice.wav')!;
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => level)] });
    return file;
  };
  const left = await openStored('crashed');
  left.session.rename('Song.qvsx');
  await insertDocs(left.app, left.session, [left.openFile('Voice.wav', 0.1)]);
  await saveSession(left.app, left.session);
  edit(left.app, 0.3);
  await left.app.autosave!.run();
  const manifest = await left.backups.backup(left.session);

  const later = await openStored('later');
  await later.app.files!.openItems([item]);
  await saveDocument(later.app, edit(later.app, 0.7));

  const { app, backups } = await openStored('next');
  const copies = await app.autosave!.check();
  const [older] = await app.autosave!.recover(copies.filter(({ session }) => session === 'crashed'));
  expect([older.name, older.source, older.state.channels[0].toArray(0, 1)]).toEqual([
    'Voice 2.wav',
    { type: 'recovered' },
    new Float32Array([0.3]),
  ]);
  const restored = await backups.restore(manifest, { afterCrash: true });
  expect(levels(restored)).toEqual(['0.50', '0.70']);
  await saveSession(app, restored);
  await app.closeDocument(restored);
  const [stored] = (await app.files!.openItems([item])) as SessionDocument[];
  expect(levels(stored)).toEqual(['0.50', '0.70']);

  const beside = await backups.restore(manifest, { afterCrash: true });
  expect([beside.name, beside.source, levels(beside)]).toEqual([
    'Song 2.qvsx',
    { type: 'recovered' },
    ['0.50', '0.30'],
  ]);
});

test('stores both versions of a media file that two tabs had edited before a crash', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const media = '/local-device/Quavelle/Song_Media';
  const edit = (file: AudioDocument, level: number) =>
    file.apply('Edit', { ...file.state, channels: [createChannel(4800, () => level)] });
  const left = await openStored('older');
  left.session.rename('Song.qvsx');
  const voice = left.openFile('Voice.wav', 0.1);
  await insertDocs(left.app, left.session, [voice]);
  await saveSession(left.app, left.session);
  edit(voice, 0.3);
  await left.app.autosave!.run();
  const manifest = await left.backups.backup(left.session);
  const other = await openStored('newer');
  const item = { name: 'Voice.wav', path: `${media}/Voice.wav` };
  edit((await other.app.files!.openItems([item]))[0] as AudioDocument, 0.7);
  await other.app.autosave!.run();

  const { app, backups } = await openStored('next');
  const copies = await app.autosave!.check();
  const [newer, older] = await app.autosave!.recover(
    copies.filter(({ session }) => ['older', 'newer'].includes(session)),
  );
  const restored = await backups.restore(manifest, { afterCrash: true });
  await saveSession(app, restored);
  expect([newer, older].map(({ source }) => source.path)).toEqual([item.path, `${media}/Voice 2.wav`]);
  await saveDocument(app, newer);
  await app.closeDocument(restored);
  for (const file of openAudioDocuments(app)) await app.closeDocument(file);
  const [stored] = (await app.files!.openItems([{ name: 'Song.qvsx', path }])) as SessionDocument[];
  expect(levels(stored)).toEqual(['0.50', '0.30']);
});

test('saves a backup that was opened as a new session beside the stored one', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const { app, session, backups, change } = await openStored('new');
  session.rename('Song.qvsx');
  change(90);
  const manifest = await backups.backup(session);
  await saveSession(app, session);
  const restored = await backups.restore(manifest);
  await saveSession(app, restored);
  expect([session.source.path, restored.source.path]).toEqual([path, path.replace('Song', 'Song 2')]);
  // As if another tab had stored another session there.
  reportStoredFile(app, path, null);
  expect(session.dirty).toBe(true);
});

test('keeps the latest backups even if the clock was set back', async () => {
  const { app, backups, change } = await open('clock');
  app.prefs.set('sessionBackupMax', 2);
  const start = Date.now();
  const now = vi.spyOn(Date, 'now');
  for (const [hours, tempo] of [
    [0, 61],
    [-1, 62],
    [-2, 63],
  ]) {
    now.mockReturnValue(start + hours * 3_600_000);
    change(tempo);
    await backups.run();
  }
  now.mockRestore();
  const kept = await backups.list();
  expect(kept.map(({ text }) => JSON.parse(text).session.tempo)).toEqual([63, 62]);
});

test('writes an audio file again that a full disk has left empty', async () => {
  const { session, backups, change } = await open('full');
  change(80);
  const { media } = await backups.backup(session);
  await store.writeMedia(media[0].key, { channels: [SampleChannel.empty()], sampleRate: 48000 });
  change(81);
  await backups.run();
  expect((await store.readMedia(media[0].key)).size).toBe(44 + 48_000 * 4);
});

test('backs up a session again after the browser has cleared its storage', async () => {
  const { backups, change } = await open('cleared');
  change(90);
  await backups.run();
  const root = await navigator.storage.getDirectory();
  await root.removeEntry('quavelle-session-backups', { recursive: true });
  await backups.run();
  expect([await backups.list(), await mediaFiles()]).toMatchObject([{ length: 1 }, { length: 1 }]);
});

test('completes an interrupted backup with earlier versions of the audio', async () => {
  const { session, backups, change } = await open('cut');
  const [{ sourceId }] = session.state.clips;
  change(90);
  await backups.run();
  const other = session.addSource({ name: 'Other', channels: [createChannel(100, () => 0.2)] });
  replaceSourceAudio(session, sourceId, [createChannel(100, () => 0.1)]);
  const clip = { ...session.state.clips[0], id: 'other', sourceId: other };
  session.apply('Insert', { ...session.state, tempo: 91, clips: [...session.state.clips, clip] });
  const full = vi.spyOn(store, 'writeMedia').mockRejectedValue(new Error('The disk is full.'));
  await backups.run();
  full.mockRestore();

  const [newest, ...older] = await backups.list();
  expect(older).toHaveLength(1);
  const restored = await (await open('next')).backups.restore(newest);
  const levels = () => restored.state.clips.map((clip) => restored.pool.get(clip.sourceId)?.channels[0]);
  expect(restored.state.tempo).toBe(91);
  expect(levels().map((channel) => channel?.toArray(0, 1)[0])).toEqual([0.5, undefined]);

  await backups.run();
  expect((await backups.list()).map(({ key, media }) => [key, media.length])).toEqual([
    [newest.key, 2],
    [older[0].key, 1],
  ]);
});

test('finds the newest audio elsewhere if a backup was interrupted', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const left = await openStored('cut1');
  const { app, session } = left;
  session.rename('Song.qvsx');
  const files = [left.openFile('Voice.wav', 0.1), left.openFile('Bass.wav', 0.2)];
  await insertDocs(app, session, files);
  await saveSession(app, session);
  const drums = { name: 'Drums.wav', path: '/local-device/Quavelle/Drums.wav' };
  const sound = app.files!.encodeWav([new Float32Array(4800).fill(0.7)], 48_000);
  await globalThis.ombrix!.fs.write(drums.path, sound);
  await insertDocs(app, session, await app.files!.openItems([drums], { activate: false }));
  const louder = (file: AudioDocument, level: number) =>
    file.apply('Louder', { ...file.state, channels: [createChannel(4800, () => level)] });
  await left.backups.run();
  louder(files[0], 0.3);
  const drumsFile = openAudioDocuments(app).find(({ name }) => name === 'Drums.wav')!;
  louder(drumsFile, 0.8);
  await saveDocument(app, drumsFile);
  await app.autosave!.run();
  louder(files[0], 0.4);
  louder(files[1], 0.4);
  const full = vi.spyOn(store, 'writeMedia').mockRejectedValue(new Error('The disk is full.'));
  await left.backups.run();

  const recover = async (from: string, tab: string) => {
    const next = await openStored(tab);
    const copies = await next.app.autosave!.check();
    await next.app.autosave!.recover(copies.filter((copy) => copy.session === from));
    const manifests = await next.backups.check();
    const manifest = manifests.find((backup) => backup.tab === from)!;
    return { ...next, restored: await next.backups.restore(manifest, { afterCrash: true }) };
  };
  const write = vi.spyOn(AutosaveStore.prototype, 'write').mockRejectedValue(new Error('The disk is full.'));
  const next = await recover('cut1', 'cut2');
  expect(levels(next.restored)).toEqual(['0.50', '0.30', '0.20', '0.80']);
  // The next page may crash before it has a copy.
  louder(openAudioDocuments(next.app).find(({ name }) => name === 'Voice.wav')!, 0.6);
  await next.backups.run();
  full.mockRestore();
  write.mockRestore();
  const [{ key }] = (await next.app.autosave!.store.list()).filter((copy) => copy.session === 'cut1');
  const [backup] = (await next.backups.list()).filter(({ tab }) => tab === 'cut2');
  expect(backup.sources!.map(({ copy }) => copy)).toContain(key);
});

test('does not offer a session that was saved while its backup was completed', async () => {
  const { session, backups, change } = await open('ending');
  change(90);
  const { list } = store;
  const ending = vi.spyOn(store, 'list').mockImplementation(async () => {
    const manifests = await list.call(store);
    if (manifests.some(({ tab }) => tab === 'ending')) session.markSaved();
    return manifests;
  });
  await backups.run();
  ending.mockRestore();
  await expect.poll(async () => (await open('next')).backups.check()).toEqual([]);
});

test('keeps the last of several concurrent versions of a manifest', async () => {
  const { session, backups, change } = await open('notes');
  change(90);
  const manifest = await backups.backup(session);
  const notes = Array.from({ length: 8 }, (_, tempo) =>
    store.writeManifest({ ...manifest, name: `${tempo}` }),
  );
  await Promise.all([...notes, backups.markOffered([manifest])]);
  expect(await backups.list()).toEqual([{ ...manifest, offered: true }]);
});

test('backs up unsaved audio first', async () => {
  const { session, backups } = await open('order');
  const [{ sourceId }] = session.state.clips;
  session.pool.markStored(sourceId);
  const bounce = session.addSource({ name: 'Bounce', channels: [createChannel(100, () => 0.2)] });
  const clip = { ...session.state.clips[0], id: 'bounce', sourceId: bounce };
  session.apply('Bounce', { ...session.state, clips: [...session.state.clips, clip] });
  const write = vi.spyOn(store, 'writeMedia');
  await backups.run();
  expect(write.mock.calls.map(([, { channels }]) => channels[0].length)).toEqual([100, 48_000]);
  write.mockRestore();
});
