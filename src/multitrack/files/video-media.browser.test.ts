import { expect, test, vi } from 'vitest';
import { importsFolder } from '../../core/storage-place';
import { registerFiles } from '../../files/registration';
import { installLocalSdk } from '../../host/local-sdk';
import type { SessionDocument } from '../../session/document';
import { activeVideoSource } from '../../session/video';
import { insertFiles } from '../../session-work/media/insert';
import { showSession } from '../test-session';
import { registerVideo } from '../video/registration';
import { recordVideo } from '../video/test-video';
import { saveSession } from './save';

const folder = '/local-device/Quavelle';

test('stores an imported video with its session, and saves the session without it if the storage is full', async () => {
  // Names the storage, so that the test starts with an empty one.
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const { fs } = globalThis.ombrix!;
  const { app, session } = await showSession();
  registerFiles(app);
  registerVideo(app);
  const video = await recordVideo('Scene.webm', 1);
  const copy = await fs.write(`${importsFolder}/1/Scene.webm`, video, { createMissingParents: true });
  await insertFiles(app, session, [copy]);
  session.rename('Film.qvsx');

  const full = vi.spyOn(fs, 'write').mockRejectedValue(new Error('No room.'));
  const notify = vi.spyOn(app, 'notify');
  expect(await saveSession(app, session)).toBe(true);
  expect(notify.mock.lastCall![0]).toContain('not its video "Scene.webm"');
  full.mockRestore();

  await saveSession(app, session);
  await fs.discard!(`${importsFolder}/1`);
  for (const open of app.documents) await app.closeDocument(open, { force: true });
  const [opened] = await app.files!.openItems([{ name: 'Film.qvsx', path: `${folder}/Film.qvsx` }]);
  const source = activeVideoSource(opened as SessionDocument)!;
  const path = `${folder}/Film_Media/Scene.webm`;
  expect([source.blob?.size, source.path]).toEqual([video.size, path]);

  await fs.discard!(path);
  await saveSession(app, opened as SessionDocument);
  expect((await fs.read(path)).size).toBe(video.size);
});
