/*
 * Renders three seconds of sound through DeNoise and compares levels in dB, to check that the
 * effect works from the first frame yet leaves music alone. mixDenoised builds the session and
 * renders it, and levelOf measures parts of the result.
 */
import { expect, test } from 'vitest';
import type { SampleChannel } from '../audio/samples';
import { createRackSlot } from '../effects/rack/rack';
import type { Track } from '../session/records';
import { renderSession } from '../session-work/renders/mixdown';
import { createChannel } from '../waveform/commands/test-app';
import { replaceSourceAudio, showSession } from './test-session';

const rate = 48000;

/** Mixes three seconds of a sound through DeNoise. */
async function mixDenoised(sound: SampleChannel, place: 'clip' | 'track' | 'none', start = 0) {
  const fx = [createRackSlot('denoise')];
  const clip = { start, length: 3 * rate, fx: place === 'clip' ? fx : [] };
  const { app, session } = await showSession(clip);
  replaceSourceAudio(session, session.state.clips[0].sourceId, [sound]);
  const [first, ...others] = session.state.tracks;
  const tracks: Track[] = [{ ...first, fx: place === 'track' ? fx : [] }, ...others];
  session.apply('Effects', { ...session.state, tracks });
  const [left] = await renderSession(app, session);
  return left.toArray(start, start + 3 * rate);
}

/** The RMS level between two times in seconds, in dB. */
function levelOf(samples: Float32Array, from: number, to: number): number {
  const part = samples.subarray(from * rate, to * rate);
  // Ten times the logarithm of the mean square equals twenty times that of the RMS, so no root is
  // needed.
  return 10 * Math.log10(part.reduce((sum, sample) => sum + sample * sample, 0) / part.length);
}

test.each([
  ['clip', 0],
  ['clip', rate + 77],
  ['track', 0],
  ['track', rate + 77],
] as const)('reduces loud noise from the first frame of a %s at frame %i', async (place, start) => {
  let last = 1;
  // A Lehmer generator. Its fixed start value gives each case the same noise, evenly spread
  // between -0.1 and 0.1, which is about -25 dB.
  const next = () => (last = (last * 48271) % 2147483647) / 2147483647;
  const noise = createChannel(3 * rate, () => 0.2 * next() - 0.1);
  const output = await mixDenoised(noise, place, start);
  const later = levelOf(output, 2, 3);
  expect(later).toBeLessThan(-40);
  // The first tenth of a second has to be as quiet as the last second, within 1 dB, so DeNoise
  // gets no time to settle.
  expect(Math.abs(levelOf(output, 0, 0.1) - later)).toBeLessThan(1);
});

test('keeps music that starts at once', async () => {
  const chord = (frame: number) =>
    [220, 277, 330, 440].reduce((sum, pitch) => sum + Math.cos((2 * Math.PI * pitch * frame) / rate), 0);
  const plucks = createChannel(3 * rate, (frame) => 0.1 * chord(frame) * Math.exp(-(frame % 24_000) / 8000));
  // The dry sound takes the same way through the session, so a difference comes from DeNoise
  // alone.
  const [dry, output] = [await mixDenoised(plucks, 'none'), await mixDenoised(plucks, 'clip')];
  expect(levelOf(output, 0, 0.02)).toBeCloseTo(levelOf(dry, 0, 0.02), 1);
  expect(levelOf(output, 0.02, 0.1)).toBeCloseTo(levelOf(dry, 0.02, 0.1), 1);
});
