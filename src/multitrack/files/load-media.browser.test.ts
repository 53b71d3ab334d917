import { expect, test, vi } from 'vitest';
import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { DocumentSource } from '../../core/documents/document';
import { registerFiles } from '../../files/registration';
import { installLocalSdk } from '../../host/local-sdk';
import type { SessionDocument } from '../../session/document';
import { insertDocs } from '../../session-work/media/insert';
import { clipStretcher } from '../../session-work/renders/stretcher';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { showSession } from '../test-session';
import { saveSession } from './save';

const folder = '/local-device/Quavelle';
const levels = ({ pool }: SessionDocument) =>
  [...pool.values()].map(({ channels }) => channels[0].toArray(0, 1)[0]);

/**
 * Stores a session of two files. `replace` overwrites the first one with the second, as another tab would. With
 * `place`, both also have a path of their own.
 */
async function storeSession(place?: string) {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const { fs } = globalThis.ombrix!;
  const { app, session } = await showSession();
  registerFiles(app);
  session.rename('Song.qvsx');
  session.apply('Delete', { ...session.state, clips: [] });
  const [one, two] = [0.25, 0.5].map((level) => {
    const name = `${level}.wav`;
    const source: DocumentSource = place ? { type: 'ombrix', path: `${place}/${name}` } : { type: 'new' };
    return openAudio(app, [createChannel(4800, () => level)], { name, source });
  });
  await insertDocs(app, session, [one, two]);
  await saveSession(app, session);
  const path = `${folder}/Song_Media/0.25.wav`;
  const replace = async () => fs.write(path, await fs.read(`${folder}/Song_Media/0.5.wav`));
  return { app, session, one, path, replace };
}

test('loads the stored version of a file of which an older one is still open', async () => {
  const { app, session, replace } = await storeSession();
  await app.closeDocument(session);
  await replace();
  const item = { name: 'Song.qvsx', path: `${folder}/Song.qvsx` };
  const [opened] = (await app.files!.openItems([item])) as SessionDocument[];
  expect(levels(opened).slice(-2)).toEqual([0.5, 0.5]);
  expect(openAudioDocuments(app).map(({ name, dirty }) => [name, dirty])).toEqual([
    ['0.25 2.wav', true],
    ['0.5.wav', false],
    ['0.25.wav', false],
  ]);
});

/** Reports a stored file as another tab does. */
async function notifyStored(app: App, path: string): Promise<void> {
  const received = new Promise((resolve) => app.on('stored-file-change', resolve));
  const otherTab = new BroadcastChannel('quavelle-stored-files');
  otherTab.postMessage(path);
  otherTab.close();
  await received;
}

test.each([
  ['is open', false],
  ['is closed', true],
  ['is also stored elsewhere', false, folder],
])(
  'plays and keeps the version that another tab has stored of a file that %s',
  async (_, isClosed, place?) => {
    const { app, session, one, path, replace } = await storeSession(place);
    if (isClosed) await app.closeDocument(one);
    await replace();
    await notifyStored(app, path);
    await expect.poll(() => levels(session).slice(-2)).toEqual([0.5, 0.5]);
    await session.whenSettled();
    expect([one.dirty, session.dirty]).toEqual([false, false]);
    const write = vi.spyOn(globalThis.ombrix!.fs, 'writeAll');
    await saveSession(app, session);
    expect(write.mock.lastCall![0].map((file) => file.path)).toEqual([`${folder}/Song.qvsx`]);
  },
);

test('does not overwrite a version that it is still reading when the session is saved', async () => {
  const { app, session, path, replace } = await storeSession();
  await replace();
  const { fs } = globalThis.ombrix!;
  const { read } = fs;
  vi.spyOn(fs, 'read').mockImplementation(async (...place) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    return read(...place);
  });
  await notifyStored(app, path);
  const write = vi.spyOn(fs, 'writeAll');
  await saveSession(app, session);
  expect(write.mock.lastCall![0].map((file) => file.path)).toEqual([`${folder}/Song.qvsx`]);
  expect(levels(session).slice(-2)).toEqual([0.5, 0.5]);
});

test('updates all versions of a session that play a file that another tab has stored', async () => {
  const { app, session, path, replace } = await storeSession();
  const { fs } = globalThis.ombrix!;
  const version = await fs.write(`${folder}/Version.qvsx`, await fs.read(`${folder}/Song.qvsx`));
  const [other] = (await app.files!.openItems([version])) as SessionDocument[];
  await replace();
  await notifyStored(app, path);
  await expect
    .poll(() => [session, other].flatMap((one) => levels(one).slice(-2)))
    .toEqual(Array(4).fill(0.5));
  expect([session.dirty, other.dirty]).toEqual([false, false]);
});

test('unlinks a source from its original file after another tab has stored its media', async () => {
  const { app, session, one, path, replace } = await storeSession(folder);
  await replace();
  await notifyStored(app, path);
  await session.whenSettled();
  one.apply('Edit', { ...one.state, channels: [createChannel(4800, () => 0.75)] });
  await session.whenSettled();
  expect([levels(session).slice(-2), session.dirty]).toEqual([[0.5, 0.5], false]);
});

test('keeps the edits of a stretch that another tab has stored when its original changes', async () => {
  const { app, session, one } = await storeSession();
  const [{ id }] = session.state.clips;
  clipStretcher(app, session).apply('Stretch Clip', [id], { mode: 'realtime', ratio: 1.5 });
  await saveSession(app, session);
  const { path } = session.pool.get(session.state.clips[0].sourceId)!.stored!;
  const { fs } = globalThis.ombrix!;
  await fs.write(path!, await fs.read(`${folder}/Song_Media/0.5.wav`));
  await notifyStored(app, path!);
  await session.whenSettled();
  one.apply('Edit', { ...one.state, channels: [createChannel(4800, () => 0.75)] });
  await session.whenSettled();
  expect(levels(session).slice(-3)).toEqual([0.75, 0.5, 0.5]);
});

test('keeps unsaved edits when another tab stores the file', async () => {
  const { app, session, one, path, replace } = await storeSession();
  one.apply('Edit', { ...one.state, channels: [createChannel(4800, () => 0.75)] });
  await replace();
  await notifyStored(app, path);
  await expect.poll(() => one.savedState).toBe(null);
  expect(levels(session).slice(-2)).toEqual([0.75, 0.5]);
});
