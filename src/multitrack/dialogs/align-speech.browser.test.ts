import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { createChannel } from '../../waveform/commands/test-app';
import { showSession } from '../test-session';

const second = 48000;

/** Creates a hum with a pause that begins after `pause` seconds. */
const hum = (pause: number) =>
  createChannel(second, (frame) => {
    const inPause = frame > pause * second && frame < (pause + 0.2) * second;
    return inPause ? 0 : 0.5 * Math.sin(frame / 20);
  });

test('aligns speech to the timing of the reference, on a new track', async () => {
  const { app, session } = await showSession({ id: 'late', start: 100 }, { id: 'early', start: 5000 });
  for (const [id, pause] of [
    ['late', 0.5],
    ['early', 0.3],
  ] as const) {
    session.changeClips('Hum', [id], {
      name: id,
      gain: id === 'early' ? -6 : 0,
      sourceId: session.addSource({ name: id, channels: [hum(pause)] }),
    });
  }
  const mixed = { volume: -9, pan: 30, automation: { volume: [{ t: 0, v: -12 }], pan: [] } };
  session.changeTrack('Mix', session.state.tracks[0].id, { ...mixed, arm: true });
  session.selectClips(['late', 'early']);
  const aligning = app.commands.run('clip.speechAlign');
  await expect.element(page.getByText('early (Track 1)', { exact: true }).last()).toBeVisible();
  await page.getByRole('button', { name: 'Align' }).click();
  await aligning;
  const [, track] = session.state.tracks;
  const aligned = session.state.clips.at(-1)!;
  expect(track).toMatchObject({ ...mixed, name: 'Track 1 Aligned', id: session.selectedTrack, arm: false });
  expect(aligned).toMatchObject({
    trackId: track.id,
    start: 100,
    length: second,
    gain: -6,
    name: 'early Aligned',
  });
  expect(session.state.clips.map(({ mute }) => mute)).toEqual([false, true, false]);
  const samples = session.pool.get(aligned.sourceId)!.channels[0].toArray();
  const loudest = (from: number, to: number) =>
    Math.max(...samples.subarray(from * second, to * second).map(Math.abs));
  expect(loudest(0.57, 0.63)).toBeLessThan(0.1);
  expect(loudest(0.35, 0.45)).toBeGreaterThan(0.3);
});
