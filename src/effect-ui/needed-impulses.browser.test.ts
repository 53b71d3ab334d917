import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { impulsesVersion, storeLoadedImpulse } from '../effects/impulses/loaded-impulses';
import { loadedImpulseIndex, reverbImpulseBlob } from '../effects/impulses/reverb-impulse';
import type { ImpulseValues } from '../effects/impulses/rooms';
import { createRackSlot } from '../effects/rack/rack';
import { loadDsp } from '../engine/dsp';
import { SessionDocument } from '../session/document';
import { buildSessionGraph } from '../session/graph/build';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import { registerEffects } from './registration';

const own = { impulse: loadedImpulseIndex, impulseName: 'own.wav' };
const impulse = { rate: 48000, channels: [new Float32Array(100).fill(0.5)] };

test('a session reports missing impulse responses, and all tracks use one once it is loaded', async () => {
  const app = createEditorApp();
  registerEffects(app);
  const notices = vi.fn();
  app.on('notice', notices);
  const session = new SessionDocument({ tracks: 2 });
  const tracks = session.state.tracks.map((track) => ({
    ...track,
    fx: [createRackSlot('convolutionReverb', own)],
  }));
  session.apply('Reverbs', { ...session.state, tracks });
  app.addDocument(session);
  await session.whenSettled();
  await expect.poll(() => notices.mock.lastCall?.[0]).toContain('not on this device: "own.wav"');

  const impulses = () =>
    buildSessionGraph(session.state, session.pool).graph.tracks.map(({ fx }) => fx![0].data![0].id);
  const hall = impulses();
  storeLoadedImpulse('own.wav', impulse, await loadDsp());
  const values = session.state.tracks[0].fx[0]!.values as unknown as ImpulseValues;
  const { id } = reverbImpulseBlob(values, session.sampleRate);
  expect(hall).not.toContain(id);
  expect(impulses()).toEqual([id, id]);
});

test('a favorite whose impulse response is missing asks before it changes the file', async () => {
  const app = createEditorApp();
  registerEffects(app);
  const file = openAudio(app, [createChannel(1000, () => 0.5)]);
  const version = impulsesVersion();
  const action = {
    type: 'effect',
    effect: 'convolutionReverb',
    values: { ...own, impulseName: 'gone.wav' },
  } as const;
  const running = app.favorites!.apply({ id: 'x', name: 'Own room', shortcut: '', action });
  await expect.element(page.getByText('not on this device: "gone.wav".')).toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(await running).toBe(false);
  expect([file.dirty, impulsesVersion()]).toEqual([false, version]);
});
