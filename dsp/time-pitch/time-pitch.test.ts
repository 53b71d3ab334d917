/*
 * Runs the time and pitch engine through its exported functions on synthetic signals and measures
 * what comes out. Nearly all the work passes through one helper, which builds an engine, pushes
 * the input block by block, pulls after each block, finishes, pulls the tail and frees the engine.
 * The tests then compare the joined output with the source by level at a frequency, correlation,
 * peak difference or exact length. Limits are given in frames at 48 kHz, so they depend on the
 * shared rate.
 */
import { describe, expect, it } from 'vitest';
import { dsp, levelAt, peakOf, pinkNoise, rmsOf, sine } from '../effects/test-effect';

const rate = 48000;
/**
 * These numbers are passed straight to `tp_new` and must agree with its modes; there, any value
 * but 1 and 2 means music.
 */
const music = 0;
const speech = 1;
const varispeed = 2;

interface Change {
  mode?: number;
  precision?: number;
  stretch?: number;
  pitch?: number;
  linked?: boolean;
  formants?: boolean;
  curve?: readonly number[];
  /** The block size of the input, in frames. */
  blockSize?: number;
}

function change(channels: readonly Float32Array[], options: Change): Float32Array[] {
  const {
    mode = music,
    precision = 1,
    stretch = 1,
    pitch = 1,
    curve,
    blockSize: blockSize = 65536,
  } = options;
  // Bit 1 links the channels and bit 2 preserves formants. Linking is on unless it is explicitly
  // false, so the default is 1, and formants alone add up to 3.
  const flags = (options.linked === false ? 0 : 1) + (options.formants ? 2 : 0);
  const engine = dsp.x.tp_new(mode, channels.length, rate, precision, stretch, pitch, flags);
  if (curve) {
    // The curve is a flat list of pairs, an input frame and a ratio. `tp_curve` takes the count of
    // floats, not of pairs, and halves it itself.
    const points = dsp.copyIn(Float32Array.from(curve));
    dsp.x.tp_curve(engine, points.ptr, points.n);
    points.free();
  }
  const parts: Float32Array[][] = channels.map(() => []);
  const pull = () => {
    const ready = dsp.x.tp_available(engine);
    const out = dsp.floats(channels.length * ready);
    expect(dsp.x.tp_pull(engine, out.ptr, ready)).toBe(ready);
    expect(dsp.x.tp_available(engine)).toBe(0);
    // Output is planar, with channel `c` starting at `c * ready`. `slice` copies the samples,
    // which must outlive the buffer that is freed next.
    parts.forEach((list, c) => list.push(out.view().slice(c * ready, (c + 1) * ready)));
    out.free();
  };
  for (let start = 0; start < channels[0].length; start += blockSize) {
    // The last block may be shorter, so sizes and channel offsets come from the pieces and not
    // from `blockSize`. All channels must have the length of the first.
    const pieces = channels.map((channel) => channel.subarray(start, start + blockSize));
    const input = dsp.floats(channels.length * pieces[0].length);
    pieces.forEach((samples, c) => input.view().set(samples, c * samples.length));
    dsp.x.tp_push(engine, input.ptr, pieces[0].length);
    input.free();
    pull();
  }
  // The engine may hold back output until it knows that no more input follows, so a last pull has
  // to come after this call and before the engine is freed.
  dsp.x.tp_finish(engine);
  pull();
  dsp.x.tp_free(engine);
  return parts.map((list) => Float32Array.from(list.flatMap((part) => Array.from(part))));
}

/** Decaying noise bursts over a steady chord. */
const onsets = [14_000, 26_000, 38_000, 50_000];
const bursts = pinkNoise(64_000).map((noise, i) => {
  // Before the first onset the age is minus infinity, and the envelope is 0, leaving only the
  // chord. At frame 20,000 the age is 6000, and the noise has decayed to exp(-4), about 0.018.
  const age = i - (onsets.findLast((onset) => onset <= i) ?? Number.POSITIVE_INFINITY);
  const chord = Math.sin(i * 0.0288) + Math.sin(i * 0.0363) + Math.sin(i * 0.0432);
  return 3 * noise * Math.exp(-Math.abs(age) / 1500) + 0.02 * chord;
});

/** A vowel: the partials of a pitch, with formants at 700 and 1200 Hz. */
function vowel(pitch: number, length = rate): Float32Array {
  const samples = new Float32Array(length);
  for (let partial = pitch; partial < 8000; partial += pitch) {
    // Each formant halves its contribution 90 Hz from its centre. The partial at 700 Hz gets 0.1 +
    // 0.003 + 0.0005, and the last term keeps distant partials from vanishing.
    const level = [700, 1200].reduce((sum, peak) => sum + 0.1 / (1 + ((partial - peak) / 90) ** 2), 0.0005);
    for (let i = 0; i < length; i++) {
      samples[i] += level * Math.sin((2 * Math.PI * partial * i) / rate + partial ** 2);
    }
  }
  return samples;
}

describe('stretching', () => {
  it.each([
    { mode: music, stretch: 0.8 },
    { mode: music, stretch: 1.25 },
    { mode: music, stretch: 2 },
    { mode: speech, stretch: 0.8 },
    { mode: speech, stretch: 2 },
  ])('preserves transients: $mode, $stretch', ({ mode, stretch }) => {
    const [result] = change([bursts], { mode, stretch });
    expect(result).toHaveLength(Math.round(bursts.length * stretch));
    for (const onset of onsets) {
      const source = bursts.subarray(onset - 100, onset + 900);
      // The excerpt begins 100 frames before the onset, and that lead isn't stretched: onset
      // 14,000 at 1.25 gives 17,500 - 100 = 17,400.
      const middle = Math.round(onset * stretch) - 100;
      // The timing error of speech is up to 12 ms.
      const tolerance = mode === speech ? 600 : 40;
      let best = 0;
      for (let at = middle - tolerance; at <= middle + tolerance; at++) {
        const excerpt = result.subarray(at, at + source.length);
        const product = source.reduce((sum, sample, i) => sum + sample * excerpt[i], 0);
        // Dividing by both RMS values makes this a correlation that ignores gain, with 1 for
        // identical shapes.
        best = Math.max(best, product / (source.length * rmsOf(source) * rmsOf(excerpt)));
      }
      expect(best).toBeGreaterThan(0.9);
    }
    // A doubled transient would be another loud position.
    const loud = Array.from({ length: Math.floor(result.length / 480) }, (_, i) =>
      peakOf(result.subarray(480 * i, 480 * i + 480)),
    ).filter((peak, i, peaks) => peak > 0.3 && !(peaks[i - 1] > 0.1));
    // Windows of 10 ms count only if the one before stayed at 0.1 or below, so a burst that lasts
    // over several windows counts once.
    expect(loud.length).toBeLessThanOrEqual(onsets.length);
  });

  it.each([0, 1, 2])('keeps a tone clean at precision %i', (precision) => {
    const tone = sine(997, -6, 2 * rate);
    for (const stretch of [0.5, 0.9, 1.5, 3]) {
      const [result] = change([tone], { precision, stretch });
      // The shortest result, at 0.5, has 48,000 frames, so these 32,768 from its middle still fit
      // and leave out both ends.
      const middle = result.subarray(result.length / 2 - 16_384, result.length / 2 + 16_384);
      expect(levelAt(middle, 997)).toBeCloseTo(-6, 1);
      for (const other of [400, 900, 1100, 3000]) expect(levelAt(middle, other)).toBeLessThan(-80);
    }
  });

  it('resolves low notes and keeps them steady', () => {
    const low = sine(82.4, -12, 2 * rate);
    const [result] = change([sine(110, -12, 2 * rate).map((sample, i) => sample + low[i])], { stretch: 2 });
    for (let start = rate / 2; start < 3 * rate; start += 5000) {
      const excerpt = result.subarray(start, start + 8192);
      for (const note of [82.4, 110]) expect(Math.abs(levelAt(excerpt, note) + 12)).toBeLessThan(1);
    }
  });

  it('stretches noise without the buzz of repeated segments', () => {
    const pink = pinkNoise(rate);
    const breath = pink.map((sample, i) => sample - (pink[i - 1] ?? 0));
    const [result] = change([breath], { mode: speech, stretch: 2 });
    expect(rmsOf(result) / rmsOf(breath)).toBeCloseTo(1, 1);
    const repeats: number[] = [];
    for (let start = 4800; start < 90_000; start += 4800) {
      const excerpt = result.subarray(start, start + 1920);
      // Lags run from 240 to 999 frames, which covers segments repeated about 48 to 200 times a
      // second.
      const correlations = Array.from({ length: 760 }, (_, lag) => {
        const later = result.subarray(start + 240 + lag, start + 2160 + lag);
        return (
          excerpt.reduce((sum, sample, i) => sum + sample * later[i], 0) /
          (1920 * rmsOf(excerpt) * rmsOf(later))
        );
      });
      repeats.push(Math.max(...correlations));
    }
    expect(repeats.reduce((sum, repeat) => sum + repeat, 0) / repeats.length).toBeLessThan(0.2);
  });

  it('returns the input unchanged at the original duration and pitch', () => {
    for (const mode of [music, speech, varispeed]) {
      const [result] = change([bursts], { mode });
      expect(peakOf(result.map((sample, i) => sample - bursts[i]))).toBeLessThan(1e-6);
    }
  });

  it('preserves the stereo image', () => {
    const voice = vowel(130);
    const late = voice.map((_, i) => 0.5 * (voice[i - 20] ?? 0));
    const [left, right] = change([voice, late], { stretch: 1.4 });
    const middle = left.subarray(20_000, 50_000);
    // The delay between the channels must stay at 20 frames. Stretched along with the sound, it
    // would be 28.
    const difference = middle.map((sample, i) => right[20_020 + i] - 0.5 * sample);
    expect(rmsOf(difference)).toBeLessThan(0.06 * rmsOf(middle));
  });

  it('stretches channels with opposite polarity like a single one', () => {
    const voice = vowel(130);
    const [alone] = change([voice], { mode: speech, stretch: 1.4 });
    // A plain sum of these channels would be silence, so this fails if the analysis relies on one.
    const [left] = change([voice, voice.map((sample) => -sample)], { mode: speech, stretch: 1.4 });
    expect(peakOf(left.map((sample, i) => sample - alone[i]))).toBeLessThan(1e-4);
  });
});

describe('changing the pitch', () => {
  it.each([
    { mode: music, pitch: 1.5 },
    { mode: speech, pitch: 0.75 },
  ])('preserves formants, if asked: $mode, $pitch', ({ mode, pitch }) => {
    const voice = vowel(100);
    const formantLevel = (samples: Float32Array, frequency: number) => {
      // Picks the partial nearest to the frequency after the shift. 750 Hz is a partial at both
      // pitches, 5 * 150 and 10 * 75.
      const partial = 100 * pitch * Math.round(frequency / 100 / pitch);
      return levelAt(samples.subarray(8000, 40_000), partial) - levelAt(voice.subarray(8000, 40_000), 700);
    };
    const [preserved] = change([voice], { mode, pitch, formants: true });
    const [shifted] = change([voice], { mode, pitch });
    expect(Math.abs(formantLevel(preserved, 750))).toBeLessThan(6);
    expect(Math.abs(formantLevel(shifted, 700 * pitch))).toBeLessThan(6);
    expect(formantLevel(shifted, 750)).toBeLessThan(formantLevel(preserved, 750) - 6);
  });

  it('interpolates a pitch curve linearly in semitones', () => {
    // Two octaves in four seconds are 6 semitones per second, so the ratio after one second is 2
    // ** 0.5. Interpolating the ratio itself would give 1.75.
    const [result] = change([sine(440, -12, 4 * rate)], { curve: [0, 1, 4 * rate, 4] });
    expect(result).toHaveLength(4 * rate);
    const around = (second: number) => result.subarray(second * rate - 1024, second * rate + 1024);
    for (const [second, pitch] of [
      [1, 440 * 2 ** 0.5],
      [2, 880],
      [3, 880 * 2 ** 0.5],
    ]) {
      expect(levelAt(around(second), pitch)).toBeGreaterThan(-13);
    }
  });

  it('changes the duration with the speed in varispeed mode', () => {
    const [result] = change([sine(440, -12, rate)], {
      mode: varispeed,
      curve: [0, 0.5, rate / 2, 0.5, rate / 2, 2],
    });
    // Two points at the same frame make the speed jump. The halves last 24,000 / 0.5 + 24,000 / 2
    // = 60,000 frames.
    expect(result).toHaveLength(1.25 * rate);
    expect(levelAt(result.subarray(10_000, 40_000), 220)).toBeCloseTo(-12, 1);
    expect(levelAt(result.subarray(50_000, 59_000), 880)).toBeCloseTo(-12, 1);
  });

  it('prevents aliasing', () => {
    // Doubled, the tone would lie at 30 kHz, above half the rate, and fold back to 18 kHz unless
    // it is filtered out.
    const [result] = change([sine(15_000, -12, rate)], { mode: varispeed, pitch: 2 });
    expect(peakOf(result.subarray(1000, 20_000))).toBeLessThan(1e-4);
  });
});

it('gives the same output for blocks of any size', () => {
  const right = bursts.map((sample) => -sample / 2);
  for (const mode of [music, speech, varispeed]) {
    const options = { mode, stretch: 1.3, pitch: 1.2, formants: true };
    // The default block holds all 64,000 frames in one push, while 999 leaves a partial block at
    // the end. Equality is exact, so no result may depend on where blocks are split.
    expect(change([bursts, right], { ...options, blockSize: 999 })).toEqual(change([bursts, right], options));
  }
});

it.each([0, 1, 100])('gives the exact length for %i frames', (length) => {
  for (const mode of [music, speech]) {
    for (const stretch of [0.1, 1, 10]) {
      for (const pitch of [1 / 8, 1, 8]) {
        const [result] = change([bursts.subarray(14_000, 14_000 + length)], { mode, stretch, pitch });
        // Pitch must not affect the length, which is why varispeed is left out. One frame at 0.1
        // rounds to none, and with 0 frames nothing is pushed before the end.
        expect(result).toHaveLength(Math.round(length * stretch));
      }
    }
  }
});
