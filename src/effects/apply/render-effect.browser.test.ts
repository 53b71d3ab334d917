import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { amplify } from '../catalogue/amplify';
import { autoClickRemover } from '../catalogue/auto-click-remover';
import { clickPopEliminator, declicker } from '../catalogue/click-repair';
import { dehummer } from '../catalogue/dehummer';
import { denoise } from '../catalogue/denoise';
import { echo } from '../catalogue/echo';
import { normalize } from '../catalogue/normalize';
import { notchFilter } from '../catalogue/notch-filter';
import { speechVolumeLeveler } from '../catalogue/speech-volume-leveler';
import { stretchPitch } from '../catalogue/stretch-pitch';
import type { EffectDefinition } from '../definition';
import { renderEffect } from './render-effect';
import { runProcess } from './run-process';

function makeState(levels: readonly number[], length = 100_000): AudioState {
  const channels = levels.map((level) => SampleChannel.fromSamples(new Float32Array(length).fill(level)));
  return { sampleRate: 48000, channels, markers: [], meta: {} };
}

test('changes the range in the channels that are on, and shares all other audio', async () => {
  const state = makeState([0.1, 0.2, 0.3, 0.4, 0.5, 0.6], 300_000);
  const progress: number[] = [];
  const mask = [true, true, true, true, false, true];
  const options = { def: amplify, state, start: 70_000, end: 80_000, mask };
  const result = await renderEffect({
    ...options,
    values: { left: 6, right: 6 },
    onProgress: (fraction) => progress.push(fraction),
  });
  expect(result.length).toBe(10_000);
  for (const [c, channel] of result.state.channels.entries()) {
    const [before, inside] = channel.toArray(69_999, 70_001);
    expect([before, inside / before]).toEqual([
      state.channels[c].toArray(0, 1)[0],
      expect.closeTo(c === 4 ? 1 : 10 ** (6 / 20), 4),
    ]);
  }
  expect(result.state.channels[4]).toBe(state.channels[4]);
  expect(result.state.channels[0].pieces[0].block).toBe(state.channels[0].pieces[0].block);
  expect(progress.at(-1)).toBe(1);
});

test('smoothed edges of a range cause no clicks in its echo', async () => {
  const [start, end, delayed] = [30_000, 40_000, 4800];
  const options = {
    def: echo,
    values: { leftDelay: 100, leftLevel: 100 },
    state: makeState([0.4]),
    start,
    end,
  };
  const steepest = async (smooth: number) => {
    const [channel] = (await renderEffect({ ...options, smooth })).state.channels;
    return [start, end].map((edge) => {
      const samples = channel.toArray(edge + delayed - 400, edge + delayed + 400);
      return Math.max(...samples.slice(1).map((sample, i) => Math.abs(sample - samples[i])));
    });
  };
  expect(Math.min(...(await steepest(0)))).toBeGreaterThan(0.1);
  expect(Math.max(...(await steepest(240)))).toBeLessThan(0.002);
});

test('levels a soft voice from the first word on', async () => {
  const rate = 48000;
  const voice = Float32Array.from({ length: 5 * rate }, (_, i) => 0.02 * Math.sin(i / 30));
  const state = { ...makeState([]), channels: [SampleChannel.fromSamples(voice)] };
  const leveled = await renderEffect({ def: speechVolumeLeveler, state, start: rate, end: 5 * rate });
  const levelAt = (second: number) =>
    Math.max(...leveled.state.channels[0].toArray(second * rate, (second + 0.1) * rate));
  expect(levelAt(1) / levelAt(4)).toBeCloseTo(1, 1);
  expect(levelAt(4)).toBeGreaterThan(0.05);
});

test.each([3, 0.4])('reduces loud noise from the first frame of %d seconds on', async (seconds) => {
  const rate = 48000;
  let last = 1;
  const next = () => (last = (last * 48271) % 2147483647) / 2147483647;
  const hiss = Float32Array.from({ length: 4 * rate }, () => 0.2 * next() - 0.1);
  const state = { ...makeState([]), channels: [SampleChannel.fromSamples(hiss)] };
  const cleaned = await renderEffect({ def: denoise, state, start: rate, end: (1 + seconds) * rate });
  expect(Math.max(...cleaned.state.channels[0].toArray(rate, 1.1 * rate))).toBeLessThan(0.05);
});

test('applies the route to a stereo file', async () => {
  const state = makeState([0.1, 0.2], 100);
  const route = { in: [1, 0] as [number, number], out: [-1, 0] as [number, number] };
  const options = { def: amplify, values: { left: 20 }, state, start: 0, end: 100, route };
  const { channels } = (await renderEffect(options)).state;
  expect(channels[0]).toBe(state.channels[0]);
  expect(channels[1].toArray()[50]).toBeCloseTo(2);
});

test('does not measure channels that stay unchanged', async () => {
  const state = makeState([0.25, 0.5], 100);
  const route = { in: [0, 1] as [number, number], out: [0, -1] as [number, number] };
  const { channels } = (await renderEffect({ def: normalize, state, start: 0, end: 100, route })).state;
  expect(channels.map((channel) => channel.toArray()[50])).toEqual([1, 0.5]);
});

test('stretches clips by ratios between the steps of the slider', async () => {
  const { channels } = makeState([0.5], 48_000);
  const stretched = await runProcess(stretchPitch, channels, 48000, { values: { stretch: 93.75 } });
  expect(stretched.channels[0].length).toBe(45_000);
});

test('stops at once when it is cancelled', async () => {
  const cancelling = new AbortController();
  const options = { def: amplify, state: makeState([0, 0], 5e6), start: 0, end: 5e6 };
  const cancelled = renderEffect({
    ...options,
    signal: cancelling.signal,
    onProgress: () => cancelling.abort(),
  });
  await expect(cancelled).rejects.toThrow('Cancelled');
});

test('explains why an effect cannot be applied', async () => {
  const state = makeState([0], 10);
  const nothing = { ...amplify, id: 'nothing', name: 'Nothing', kind: null };
  await expect(renderEffect({ def: amplify, state, start: 5, end: 5 })).rejects.toThrow('There is no audio');
  await expect(renderEffect({ def: nothing, state, start: 0, end: 5 })).rejects.toThrow(
    'Nothing cannot be applied yet.',
  );
});

/** A sound with a click at frame 10,000. */
function makeClick() {
  const voice = Float32Array.from(
    { length: 20_000 },
    (_, i) => 0.2 * Math.sin(i / 30) + 0.1 * Math.sin(i / 11),
  );
  const clicked = voice.slice();
  for (let i = 10_000; i < 10_006; i++) clicked[i] += 0.3;
  return { voice, state: { ...makeState([]), channels: [SampleChannel.fromSamples(clicked)] } };
}

test('a click beside the range changes nothing', async () => {
  const { state } = makeClick();
  const { state: repaired } = await renderEffect({ def: declicker, state, start: 11_000, end: 15_000 });
  expect(repaired).toBe(state);
});

test.each<{ def: EffectDefinition; around: number }>([
  { def: autoClickRemover, around: 4 },
  { def: autoClickRemover, around: 100 },
  { def: declicker, around: 4 },
  { def: clickPopEliminator, around: 30 },
])('$def.name repairs a click that is selected with $around samples around it', async ({ def, around }) => {
  const { voice, state } = makeClick();
  const range = { start: 10_000 - around, end: 10_006 + around };
  const repaired = await renderEffect({ def, state, ...range });
  const samples = repaired.state.channels[0].toArray();
  expect(Math.max(...samples.map((sample, i) => Math.abs(sample - voice[i])))).toBeLessThan(0.01);
});

test.each<EffectDefinition>([dehummer, notchFilter])(
  '$name removes the hum from the first frame of a range on',
  async (def) => {
    const rate = 48000;
    const hum = Float32Array.from(
      { length: 3 * rate },
      (_, i) => 0.1 * Math.sin((2 * Math.PI * 60 * i) / rate),
    );
    const state = { ...makeState([]), channels: [SampleChannel.fromSamples(hum)] };
    const cleaned = await renderEffect({ def, state, start: 2 * rate, end: 3 * rate });
    expect(Math.max(...cleaned.state.channels[0].toArray(2 * rate, 2.1 * rate))).toBeLessThan(0.005);
  },
);
