import { expect, test } from 'vitest';
import { openAudioDocuments } from '../../audio/audio-document';
import { registerFiles } from '../../files/registration';
import { installLocalSdk } from '../../host/local-sdk';
import type { SessionDocument } from '../../session/document';
import { insertDocs } from '../../session-work/media/insert';
import { createChannel, openAudio } from '../../waveform/commands/test-app';
import { showSession } from '../test-session';
import { saveSession } from './save';

test('a session plays what is stored, though one of its files is still open as it was before', async () => {
  document.documentElement.dataset.fabrinApp = crypto.randomUUID();
  installLocalSdk();
  const { fs } = globalThis.ombrix!;
  const folder = '/local-device/Quavelle';
  const { app, session } = await showSession();
  registerFiles(app);
  session.rename('Song.qvsx');
  const names = ['Old.wav', 'New.wav'];
  const files = [0.25, 0.5].map((level, i) =>
    openAudio(app, [createChannel(4800, () => level)], { name: names[i] }),
  );
  await insertDocs(app, session, files);
  await saveSession(app, session);
  await app.closeDocument(session);
  await app.closeDocument(files[1]);
  // As another tab saves it.
  await fs.write(`${folder}/Song_Media/Old.wav`, await fs.read(`${folder}/Song_Media/New.wav`));

  const item = { name: 'Song.qvsx', path: `${folder}/Song.qvsx` };
  const [opened] = (await app.files!.openItems([item])) as SessionDocument[];
  const played = [...opened.pool.values()].map(({ channels }) => channels[0].toArray(0, 1)[0]);
  expect(played).toEqual([0.5, 0.5]);
  expect(openAudioDocuments(app).map(({ name, dirty }) => [name, dirty])).toEqual([
    ['Old 2.wav', true],
    ['Old.wav', false],
    ['New.wav', false],
  ]);
});
