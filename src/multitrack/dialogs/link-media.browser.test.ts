import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { registerFiles } from '../../files/registration';
import { showSession } from '../test-session';

test('links missing media by a button each, and renders derived clips again', async () => {
  const { app, session } = await showSession({ id: 'plain' }, { id: 'stretched' });
  registerFiles(app);
  const missing = { channels: [], offline: true };
  const [take, original, render] = ['Take.wav', 'Voice.wav', 'Voice (200%)'].map((name) =>
    session.addSource({ name, ...missing }),
  );
  session.changeClips('Take', ['plain'], { sourceId: take });
  session.changeClips('Stretch', ['stretched'], {
    sourceId: render,
    stretch: { mode: 'rendered', ratio: 2, semitones: 0, formants: false, sourceId: original },
  });
  session.selectClips([]);
  const wav = app.files!.encodeWav([new Float32Array(24000).fill(0.5)], 24000);
  const chosen: string[][] = [['Found.wav'], ['Other.wav', 'take.WAV']];
  const pickLocalFiles = async () => chosen.shift()!.map((name) => new File([wav], name));
  app.files = { ...app.files!, pickLocalFiles };

  session.markSaved();
  const linking = app.commands.run('clip.linkMedia');
  await expect.element(page.getByRole('button', { name: 'Choose a file for Take.wav' })).toBeVisible();
  await page.getByRole('button', { name: 'Choose a file for Voice.wav' }).click();
  await expect.element(page.getByRole('status').filter({ hasText: 'Found.wav' })).toBeVisible();
  expect([session.sourceLength(original), session.dirty]).toEqual([48000, true]);
  expect(session.pool.get(take)!.offline).toBe(true);
  await page.getByRole('button', { name: 'Choose a file for Voice.wav' }).click();
  await expect.element(page.getByRole('status').filter({ hasText: 'take.WAV' })).toBeVisible();
  await page.getByRole('button', { name: 'Done' }).click();
  await linking;
  expect([session.sourceLength(take), session.pool.get(original)!.name]).toEqual([48000, 'Found.wav']);
});

test('distinguishes takes of the same name by their stored file names', async () => {
  const { app, session } = await showSession({ id: 'one' }, { id: 'other' });
  registerFiles(app);
  const about = { name: 'Take.mp3', sampleRate: 48000, channels: 1, frames: 1000 };
  const sources = ['Take.wav', 'Take 2.wav'].map((file) =>
    session.addSource({
      name: 'Take.mp3',
      channels: [],
      offline: true,
      missing: { ...about, id: file, file: `Song_Media/${file}` },
    }),
  );
  session.changeClips('First', ['one'], { sourceId: sources[0] });
  session.changeClips('Second', ['other'], { sourceId: sources[1] });
  session.selectClips([]);
  const take = (name: string, length: number) =>
    new File([app.files!.encodeWav([new Float32Array(length).fill(0.5)], 48000)], name);
  const pickLocalFiles = async () => [take('Take 2.wav', 2000), take('Take.wav', 1000)];
  app.files = { ...app.files!, pickLocalFiles };
  const linking = app.commands.run('clip.linkMedia');
  await page.getByRole('button', { name: 'Choose a file for Take 2.wav' }).click();
  await expect.element(page.getByRole('status').filter({ hasText: 'Take 2.wav' })).toBeVisible();
  await page.getByRole('button', { name: 'Done' }).click();
  await linking;
  expect(sources.map((id) => session.sourceLength(id))).toEqual([1000, 2000]);
});
