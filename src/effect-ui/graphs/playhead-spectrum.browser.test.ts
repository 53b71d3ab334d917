import { expect, test } from 'vitest';
import { adaptiveNoiseReduction } from '../../effects/catalogue/adaptive-noise-reduction';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { createTestContext } from '../test-context';
import { createPlayheadSpectrum } from './playhead-spectrum';

test('shows the spectrum of the audio at the playhead, and clears it when playback stops', async () => {
  const app = createEditorApp();
  const bin = 100;
  const sine = createChannel(96_000, (i) => 0.1 * Math.sin((2 * Math.PI * bin * i) / 4096));
  const doc = openAudio(app, [sine, sine]);
  const context = createTestContext(adaptiveNoiseReduction, { app, doc });
  const spectrum = createPlayheadSpectrum(context);
  await app.play({ from: 10_000 });
  await expect.poll(() => spectrum.levels[bin]).toBeCloseTo(-20, 1);
  expect(spectrum.levels[2 * bin]).toBeLessThan(-90);
  app.stop();
  expect(spectrum.live()).toBe(false);
  expect(new Set(spectrum.levels)).toEqual(new Set([-120]));
  context.close();
});
