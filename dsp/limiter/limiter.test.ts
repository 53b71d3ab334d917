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

const peakOf = (samples: Float32Array) =>
  samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);

/** A pseudorandom number from -1 to 1 for each frame. */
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
 * The true peak of a signal by windowed-sinc interpolation at every sixteenth of a sample. A larger half-width and a
 * lower power of the window are closer to the ideal.
 */
function truePeakOf(samples: Float32Array, halfWidth = 48, windowPower = 2): number {
  const steps = 16;
  let peak = 0;
  for (let step = 0; step < steps; step++) {
    const weights = Float64Array.from({ length: 2 * halfWidth }, (_, k) => {
      const time = k - halfWidth + 1 - step / steps;
      const window = Math.cos((Math.PI * time) / (2 * halfWidth)) ** windowPower;
      return time === 0 ? 1 : (window * Math.sin(Math.PI * time)) / (Math.PI * time);
    });
    for (let i = 0; i + 2 * halfWidth <= samples.length; i++) {
      let point = 0;
      for (let k = 0; k < 2 * halfWidth; k++) point += weights[k] * samples[i + k];
      peak = Math.max(peak, Math.abs(point));
    }
  }
  return peak;
}

describe.each(Object.entries(signals))('%s', (_, signal) => {
  const samples = Float32Array.from({ length: 8000 }, (_, i) => signal(i));
  const ceiling = Math.fround(10 ** (-6 / 20));

  it.each([0.5, 5, 20])('limits all samples to the ceiling with a lookahead of %f ms', (lookahead) => {
    const [limited] = limit([samples], { lookahead });
    expect(peakOf(limited)).toBeLessThanOrEqual(ceiling);
    expect(peakOf(limited)).toBeGreaterThan(0.99 * ceiling);
  });

  it('limits true peaks to the ceiling', () => {
    expect(truePeakOf(samples)).toBeGreaterThan(ceiling);
    expect(truePeakOf(limit([samples], { truePeak: 1 })[0])).toBeLessThanOrEqual(ceiling);
  });
});

it('limits true peaks as measured by meters with shorter filters', () => {
  const noise = Float32Array.from({ length: 30_000 }, (_, i) => 1.5 * random(i));
  const [limited] = limit([noise], { truePeak: 1 });
  expect(20 * Math.log10(truePeakOf(limited, 16, 4))).toBeLessThan(-5.95);
});

it('passes samples unchanged that are not near a peak', () => {
  const quiet = Float32Array.from({ length: 20_000 }, (_, i) => 0.49 * Math.sin(i * 0.05));
  const loud = quiet.slice();
  loud[5000] = 2;
  const [limited] = limit([loud], { release: 10 });
  expect(limited.subarray(0, 5000 - 239)).toEqual(quiet.subarray(0, 5000 - 239));
  expect(Math.abs(limited[5010])).toBeLessThan(0.5 * Math.abs(quiet[5010]));
  expect(limited.subarray(15_000, 20_000)).toEqual(quiet.subarray(15_000));
});

it('reduces linked channels alike', () => {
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

it.each([5, 50])('limits the true peak of recordings with a lookahead of %i ms', (lookahead) => {
  const limiter = x.lim_new(48000, 1, 0.5, lookahead, 80, 2);
  const latency = x.lim_latency(limiter);
  expect(latency - 48 * lookahead).toBeGreaterThan(0);
  expect(latency - 48 * lookahead).toBeLessThanOrEqual(9);
  const samples = dsp.copyIn(
    Float32Array.from({ length: 4000 }, (_, i) => Math.sin((i + 0.5) * (Math.PI / 2))),
  );
  x.lim_process(limiter, samples.ptr, 4000);
  const limited = samples.view().slice(latency);
  expect(truePeakOf(limited)).toBeLessThanOrEqual(0.5);
  expect(truePeakOf(limited)).toBeGreaterThan(0.49);
  samples.free();
  x.lim_free(limiter);
});
