import { describe, expect, it } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';

const dsp = makeDsp();
const { x } = dsp;
const hardLimiter = 30;

interface Settings {
  ceiling?: number;
  boost?: number;
  lookahead?: number;
  release?: number;
  link?: number;
  truePeak?: number;
}

function toParams({
  ceiling = -6,
  boost = 0,
  lookahead = 5,
  release = 80,
  link = 1,
  truePeak = 0,
}: Settings) {
  return [ceiling, boost, lookahead, release, link, truePeak];
}

/** The limited channels, in time with the input. */
function limit(channels: Float32Array[], settings: Settings): Float32Array[] {
  return dsp.runEffect(hardLimiter, 48000, channels, toParams(settings), { tail: 100 });
}

const highest = (samples: Float32Array) =>
  samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);

/** A number from -1 to 1 for each frame, without rhyme or reason. */
const random = (i: number) => 2 * ((43_758.5453 * Math.abs(Math.sin(i * 12.9898))) % 1) - 1;

/** Signals that rise above the ceiling in different ways. */
const signals: Record<string, (i: number) => number> = {
  noise: (i) => 1.5 * (random(i) + random(i + 1)),
  'samples beside the peaks of a sine': (i) => (i > 3000 ? 1.4 : 0.3) * Math.sin((i + 0.5) * (Math.PI / 2)),
  'a rising tone': (i) => 1.5 * Math.sin(i * i * 1e-4),
  bursts: (i) => (i % 1500 < 300 ? 2 : 0.2) * Math.sin(i * 1.1) + 0.3 * Math.sin(i * 2.7),
  'clipped music': (i) => Math.max(-1, Math.min(1, 3 * Math.sin(i * 0.31) + random(i))),
  clicks: (i) => (i % 700 === 0 ? 1 : i % 700 === 1 ? -1 : 0),
};

/**
 * The highest point of the signal through the samples, looked for at every sixteenth of a sample. The more samples to
 * either side count, and the less they fade out, the closer to the ideal signal.
 */
function highestPoint(samples: Float32Array, reach = 48, fading = 2): number {
  const steps = 16;
  let peak = 0;
  for (let step = 0; step < steps; step++) {
    const weights = Float64Array.from({ length: 2 * reach }, (_, k) => {
      const time = k - reach + 1 - step / steps;
      const window = Math.cos((Math.PI * time) / (2 * reach)) ** fading;
      return time === 0 ? 1 : (window * Math.sin(Math.PI * time)) / (Math.PI * time);
    });
    for (let i = 0; i + 2 * reach <= samples.length; i++) {
      let point = 0;
      for (let k = 0; k < 2 * reach; k++) point += weights[k] * samples[i + k];
      peak = Math.max(peak, Math.abs(point));
    }
  }
  return peak;
}

describe.each(Object.entries(signals))('%s', (_, signal) => {
  const samples = Float32Array.from({ length: 8000 }, (_, i) => signal(i));
  const ceiling = Math.fround(10 ** (-6 / 20));

  it.each([0.5, 5, 20])('has no sample above the ceiling with a look-ahead of %f ms', (lookahead) => {
    const [limited] = limit([samples], { lookahead });
    expect(highest(limited)).toBeLessThanOrEqual(ceiling);
    expect(highest(limited)).toBeGreaterThan(0.99 * ceiling);
  });

  it('has no point between samples above the ceiling either', () => {
    expect(highestPoint(samples)).toBeGreaterThan(ceiling);
    expect(highestPoint(limit([samples], { truePeak: 1 })[0])).toBeLessThanOrEqual(ceiling);
  });
});

it('satisfies meters too, which look less far, where all frequencies are full', () => {
  const noise = Float32Array.from({ length: 30_000 }, (_, i) => 1.5 * random(i));
  const [limited] = limit([noise], { truePeak: 1 });
  expect(20 * Math.log10(highestPoint(limited, 16, 4))).toBeLessThan(-5.95);
});

it('leaves alone what is not near a peak, to the last bit', () => {
  const quiet = Float32Array.from({ length: 20_000 }, (_, i) => 0.49 * Math.sin(i * 0.05));
  const loud = quiet.slice();
  loud[5000] = 2;
  const [limited] = limit([loud], { release: 10 });
  expect(limited.subarray(0, 5000 - 239)).toEqual(quiet.subarray(0, 5000 - 239));
  expect(Math.abs(limited[5010])).toBeLessThan(0.5 * Math.abs(quiet[5010]));
  expect(limited.subarray(15_000, 20_000)).toEqual(quiet.subarray(15_000));
});

it('turns all channels down together, or each on its own', () => {
  const peak = new Float32Array(3000).fill(0.1);
  peak[1500] = 1;
  const steady = new Float32Array(3000).fill(0.1);
  expect(limit([peak, steady], { link: 1 })[1][1500]).toBeCloseTo(0.05, 3);
  expect(limit([peak, steady], { link: 0 })[1][1500]).toBe(steady[1500]);
});

it.each([
  { rate: 48000, lookahead: 5, truePeak: 0, latency: 239 },
  { rate: 48000, lookahead: 5, truePeak: 1, latency: 247 },
  { rate: 44100, lookahead: 5, truePeak: 0, latency: 220 },
  { rate: 48000, lookahead: 25, truePeak: 0, latency: 959 },
  { rate: 48000, lookahead: 0.1, truePeak: 0, latency: 4 },
  { rate: 44100, lookahead: 0.5, truePeak: 1, latency: 29 },
])('delays by $latency frames at $rate Hz and $lookahead ms', ({ rate, latency, ...settings }) => {
  const effect = x.fx_new(hardLimiter, rate, 1);
  toParams(settings).forEach((value, index) => x.fx_set(effect, index, value));
  x.fx_reset(effect);
  expect(x.fx_latency(effect)).toBe(latency);
  const samples = dsp.floats(2000);
  samples.view().fill(0)[0] = 0.25;
  x.fx_process(effect, samples.ptr, 2000);
  expect(samples.view().indexOf(0.25)).toBe(latency);
  samples.free();
  x.fx_free(effect);
});

it.each([5, 50])('limits recordings to their true peak, looking %i ms ahead', (lookahead) => {
  const limiter = x.lim_new(48000, 1, 0.5, lookahead, 80, 2);
  const latency = x.lim_latency(limiter);
  expect(latency - 48 * lookahead).toBeGreaterThan(0);
  expect(latency - 48 * lookahead).toBeLessThanOrEqual(9);
  const samples = dsp.copyIn(
    Float32Array.from({ length: 4000 }, (_, i) => Math.sin((i + 0.5) * (Math.PI / 2))),
  );
  x.lim_process(limiter, samples.ptr, 4000);
  const limited = samples.view().slice(latency);
  expect(highestPoint(limited)).toBeLessThanOrEqual(0.5);
  expect(highestPoint(limited)).toBeGreaterThan(0.49);
  samples.free();
  x.lim_free(limiter);
});
