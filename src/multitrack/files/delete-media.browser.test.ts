import { expect, test, vi } from 'vitest';
import { deleteStored } from '../../files/media/delete-stored';
import { registerFiles } from '../../files/registration';
import { installLocalSdk } from '../../host/local-sdk';
import { insertDocs } from '../../session-work/media/insert';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { showSession } from '../test-session';
import { saveSession } from './save';

const folder = '/local-device/Quavelle';

/** A session of one file, stored as two versions that share a media folder. The second one is open. */
async function storeVersions() {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const { app, session } = await showSession();
  registerFiles(app);
  session.apply('Delete', { ...session.state, clips: [] });
  const guitar = openAudio(app, [createChannel(4800, () => 0.25)], { name: 'Guitar.wav' });
  await insertDocs(app, session, [guitar]);
  await saveSession(app, session, { name: 'Song.1' });
  await saveSession(app, session, { name: 'Song.2', saveAs: true });
  const { fs } = globalThis.ombrix!;
  const listed = async () =>
    [...(await fs.readdir(folder)), ...(await fs.readdir(`${folder}/Song_Media`))].map(({ name }) => name);
  return { app, session, guitar, listed };
}

test('deletes a session with its media after one question, but not those of another version', async () => {
  const { app, session, guitar, listed } = await storeVersions();
  const all = ['Song.1.qvsx', 'Song.2.qvsx', 'Song_Media', 'Guitar 2.wav', 'Guitar.wav'];
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  expect([await deleteStored(app, `${folder}/Song.1.qvsx`), await listed()]).toEqual([false, all]);
  confirm.mockReset().mockReturnValue(true);
  await deleteStored(app, `${folder}/Song.1.qvsx`);
  const left = ['Song.2.qvsx', 'Song_Media', expect.stringContaining('Guitar')];
  expect([confirm.mock.calls.length, await listed(), session.dirty]).toEqual([1, left, false]);

  await deleteStored(app, `${folder}/Song.2.qvsx`);
  expect(await listed()).toEqual([]);
  await expect.poll(() => [session.dirty, guitar.dirty]).toEqual([true, true]);
  await saveSession(app, session);
  expect([await listed(), session.dirty]).toEqual([left, false]);
});

test('keeps media that no session needs while another session shares the folder', async () => {
  const { app, listed } = await storeVersions();
  const { fs } = globalThis.ombrix!;
  await fs.write(`${folder}/Song_Media/Outtake.wav`, 'sound');
  await fs.write(`${folder}/Song.3.qvsx`, 'damaged');
  vi.spyOn(window, 'confirm').mockReset().mockReturnValue(true);
  for (const name of ['Song.3', 'Song.1']) {
    await deleteStored(app, `${folder}/${name}.qvsx`);
    expect(await listed()).toContain('Outtake.wav');
  }
  await deleteStored(app, `${folder}/Song.2.qvsx`);
  expect(await listed()).toEqual([]);
});

test('mentions media in the question only if there are some', async () => {
  const { app, session } = await storeVersions();
  session.apply('Delete', { ...session.state, clips: [] });
  await saveSession(app, session, { name: 'Empty', saveAs: true });
  const confirm = vi.spyOn(window, 'confirm').mockReset().mockReturnValue(false);
  for (const name of ['Empty', 'Song.1']) await deleteStored(app, `${folder}/${name}.qvsx`);
  expect(confirm.mock.calls.flat()).toEqual([
    'Delete "Empty.qvsx" from this browser?',
    'Delete "Song.1.qvsx" and its media from this browser?',
  ]);
});

test('refuses to delete media that a stored session needs', async () => {
  const { app, listed } = await storeVersions();
  const confirm = vi.spyOn(window, 'confirm').mockReset();
  const notify = vi.spyOn(app, 'notify');
  const before = await listed();
  for (const path of [`${folder}/Song_Media`, `${folder}/Song_Media/Guitar.wav`]) {
    expect(await deleteStored(app, path)).toBe(false);
    expect(notify.mock.lastCall![0]).toContain('needs these media');
  }
  expect(await listed()).toEqual(before);
  expect(confirm).not.toHaveBeenCalled();
});

test("deletes a session that can't be read, but no media that another one may need", async () => {
  const { app, listed } = await storeVersions();
  const [, ...others] = await listed();
  vi.spyOn(window, 'confirm').mockReset().mockReturnValue(true);
  vi.spyOn(globalThis.ombrix!.fs, 'read').mockRejectedValue(new DOMException('', 'NotFoundError'));
  expect(await deleteStored(app, `${folder}/Song.1.qvsx`)).toBe(true);
  expect(await listed()).toEqual(others);
});
