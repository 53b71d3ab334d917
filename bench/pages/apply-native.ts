import { SampleChannel } from '../../src/audio/samples';
import type { AudioState } from '../../src/audio/state';
import { renderEffect } from '../../src/effects/apply/render-effect';
import { getEffect } from '../../src/effects/registry';
import { bestOfAsync } from '../run';

const sampleRate = 44100;
const length = 600 * sampleRate;
const band = { band3Freq: 1000, band3Q: 1, band3Gain: 3 };

export type ApplyTimes = Record<'equalizer' | 'reverb' | 'normalize', number>;

/** Measures effects on ten minutes of stereo, from the click on Apply to the new state, in milliseconds. */
export async function run(): Promise<ApplyTimes> {
  const channels = [0.031, 0.039].map((step) => {
    const tone = Float32Array.from({ length }, (_, i) => 0.4 * Math.sin(i * step) * Math.sin(i / 9000));
    return SampleChannel.fromSamples(tone);
  });
  const state: AudioState = { sampleRate, channels, markers: [], meta: {} };
  const timeOf = (id: string, values = {}) =>
    bestOfAsync(5, () => renderEffect({ def: getEffect(id)!, values, state, start: 0, end: length }));
  return {
    equalizer: await timeOf('parametricEq', band),
    reverb: await timeOf('studioReverb'),
    normalize: await timeOf('normalize'),
  };
}
