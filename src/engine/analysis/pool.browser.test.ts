import { expect, test } from 'vitest';
import { measureLoudness } from './measure-loudness';
import { measureParts, partBounds } from './measure-parts';
import { AnalysisPool, getAnalysisPool } from './pool';

const rate = 48000;

function sine(frequency: number, level: number, length: number): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length }, (_, i) => level * Math.sin((2 * Math.PI * frequency * i) / rate));
}

test('computes the spectrogram, the average spectrum and the pitch of the requested windows', async () => {
  const pool = new AnalysisPool(2);
  const size = 1024;
  const samples = new Float32Array(3 * size);
  samples.set(sine((8 * rate) / size, 0.1, size), size);
  const [columns, average, pitch] = await Promise.all([
    pool.call(
      {
        op: 'columns',
        fft: size,
        window: 0,
        hop: size,
        frames: 3,
        samples: samples.slice(),
        floor: -100,
      },
      [],
    ),
    pool.call({ op: 'average', size, window: 0, hop: size, frames: 3, samples: samples.slice() }),
    pool.call({ op: 'pitch', samples: sine(440, 0.5, 4096), rate, hop: 2048, frames: 2 }),
  ]);
  const level = (column: number) => -100 * (1 - columns[column * (size / 2 + 1) + 8] / 255);
  expect([0, 1, 2].map((column) => Math.round(level(column)))).toEqual([-100, -20, -100]);
  expect(average[8]).toBeCloseTo(-20 - 10 * Math.log10(3), 1);
  expect(pitch.map(Math.round)).toEqual(new Float32Array([440, 440]));
  expect(pool.pending).toBe(0);
});

test('a measurement only counts complete RMS windows, and cannot be used after it was closed', async () => {
  const pool = new AnalysisPool(1);
  const measurement = await pool.measure({ kind: 'stats', rate, channels: 1, windowMs: 10 });
  const loud = new Float32Array(480).fill(0.5);
  await measurement.push([new Float32Array(0)]);
  await measurement.push([loud]);
  await measurement.push([new Float32Array(720)]);
  const { channels } = await measurement.close();
  const [{ min, max, frames, hist, rmsMax }] = channels;
  expect({ min, max, frames, rmsMax }).toEqual({ min: 0, max: 0.5, frames: 1200, rmsMax: 0.5 });
  expect([hist[0], hist[114], hist.reduce((sum, count) => sum + count)]).toEqual([1, 1, 2]);
  await expect(measurement.push([new Float32Array(1)])).rejects.toThrow('Measurement closed');
  expect(await measurement.close()).toBeNull();
});

test('a measurement with a limiter returns audio below the ceiling', async () => {
  const pool = new AnalysisPool(1);
  const measurement = await pool.measure({
    kind: 'limit',
    rate,
    channels: 1,
    gain: 4,
    limit: true,
    ceiling: 0.5,
  });
  const [limited] = (await measurement.push([sine(100, 0.25, rate)]))!;
  const { latency, loudness } = await measurement.close();
  expect(Math.max(...limited)).toBeLessThanOrEqual(0.5);
  expect(Math.max(...limited)).toBeGreaterThan(0.45);
  expect(latency).toBeGreaterThan(0);
  expect(loudness.samplePeak[0]).toBeLessThanOrEqual(0.5);
});

test('measures the loudness of all channels, and returns minus infinity for no audio', async () => {
  const audio = (samples: Float32Array<ArrayBuffer>) => ({
    length: samples.length,
    toArray: (start: number, end: number) => samples.slice(start, end),
  });
  const fractions: number[] = [];
  const tone = audio(sine(997, 0.1, 10 * rate));
  const result = await measureLoudness({ sampleRate: rate, channels: [tone, tone] }, (done) =>
    fractions.push(done),
  );
  expect(result.integrated).toBeCloseTo(-20, 1);
  expect(result.peakDb).toBeCloseTo(-20, 2);
  expect(result.rmsDb).toBeCloseTo(-23.01, 2);
  expect(fractions.at(-1)).toBe(1);
  const nothing = await measureLoudness({ sampleRate: rate, channels: [audio(new Float32Array(0))] });
  expect(nothing).toMatchObject({ peakDb: -Infinity, rmsDb: -Infinity, truePeakDb: -Infinity });
});

test('the combined parts of long audio give the same result as a single measurement', async () => {
  const sampleRate = 8000;
  const length = 95 * sampleRate + 123;
  // Every third second has sound, each louder than the last, so that every window and hop counts.
  const samples = Float32Array.from({ length }, (_, i) => {
    const second = Math.floor(i / sampleRate);
    return second % 3 === 0 ? ((second + 5) / 200) * Math.sin(i / 1.3) : 0;
  });
  const channel = { length, toArray: (start: number, end: number) => samples.slice(start, end) };
  const { parts, loudness } = await measureParts(
    'stats',
    { sampleRate, channels: [channel] },
    { windowMs: 20 },
  );
  const measurement = await getAnalysisPool().measure({
    kind: 'stats',
    rate: sampleRate,
    channels: 1,
    windowMs: 20,
  });
  await measurement.push([samples.slice()]);
  const whole = await measurement.close();
  const { size } = getAnalysisPool();
  expect(parts.length).toBe(partBounds(0, length, sampleRate, 160, size).length - 1);
  const counted = parts.map(({ channels }) => channels[0].hist);
  const sums = whole.channels[0].hist.map((_, bin) => counted.reduce((sum, hist) => sum + hist[bin], 0));
  expect(sums).toEqual(whole.channels[0].hist);
  expect(loudness.integrated).toBeCloseTo(whole.loudness.integrated, 4);
  expect(loudness.range).toBeCloseTo(whole.loudness.range, 4);
  expect(loudness.maxShortTerm).toBeCloseTo(whole.loudness.maxShortTerm, 4);
  expect(loudness.truePeak[0]).toBeCloseTo(whole.loudness.truePeak[0], 6);
});

test.each([
  { what: 'that begins and ends at the peaks of a tone', start: rate + 12, end: 2 * rate + 13, peak: 0.5 },
  { what: 'between two clicks', start: 3 * rate + 120, end: 3 * rate + 180, peak: 0.5 },
  { what: 'that ends with a click', start: 3 * rate + 90, end: 3 * rate + 101, peak: 1 },
  { what: 'that begins with a click', start: 3 * rate + 200, end: 3 * rate + 210, peak: 1 },
  { what: 'up to the end of the file', start: 3 * rate + 250, end: 4 * rate, peak: 0.5 },
])('the true peak of a selection $what ignores peaks outside of it', async ({ start, end, peak }) => {
  const samples = sine(1000, 0.5, 4 * rate);
  for (const click of [100, 200]) samples[3 * rate + click] = 1;
  const channel = {
    length: samples.length,
    toArray: (from: number, to: number) => samples.slice(from, to),
  };
  const { loudness } = await measureParts(
    'loudness',
    { sampleRate: rate, channels: [channel] },
    { start, end },
  );
  expect(loudness.truePeak[0]).toBeCloseTo(peak, 1);
});

test.each([
  { what: 'an hour', end: 3600, window: 1, seconds: [0, 1200, 2400, 3600] },
  { what: 'a short file', end: 40, window: 1, seconds: [0, 40] },
  {
    what: 'an hour with windows that rarely begin on a whole second',
    end: 3600,
    window: 7718,
    seconds: [0, 3600],
  },
])('divides $what only at whole seconds and RMS windows', ({ end, window, seconds }) => {
  const bounds = partBounds(100, 100 + 44100 * end, 44100, window, 3);
  expect(bounds.map((frame) => (frame - 100) / 44100)).toEqual(seconds);
});

test('cancels all parts if one fails, and rejects with its error', async () => {
  const length = 120 * 8000;
  const channel = {
    length,
    toArray(start: number, end: number) {
      if (start > length / 2) throw new Error('Out of reach');
      return new Float32Array(end - start);
    },
  };
  await expect(measureLoudness({ sampleRate: 8000, channels: [channel] })).rejects.toThrow('Out of reach');
  await expect.poll(() => getAnalysisPool().pending).toBe(0);
});
