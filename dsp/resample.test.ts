import { describe, expect, it } from 'vitest';
import { makeDsp } from '../tests/built-dsp';

const dsp = makeDsp();

function sine(frequency: number, rate: number, length: number): Float32Array {
  return Float32Array.from({ length }, (_, i) => Math.sin((2 * Math.PI * frequency * i) / rate));
}

/** Measures the level of a tone in the middle of a signal and that of the residual, in dB. */
function measureTone(signal: Float32Array, frequency: number, rate: number) {
  const middle = signal.subarray(signal.length * 0.3, signal.length * 0.7);
  const start = Math.floor(signal.length * 0.3);
  const step = (2 * Math.PI * frequency) / rate;
  // A least-squares fit of a sine and a cosine.
  let [ss, sc, cc, xs, xc] = [0, 0, 0, 0, 0];
  middle.forEach((x, i) => {
    const [s, c] = [Math.sin(step * (start + i)), Math.cos(step * (start + i))];
    ss += s * s;
    sc += s * c;
    cc += c * c;
    xs += x * s;
    xc += x * c;
  });
  const determinant = ss * cc - sc * sc;
  const sinePart = (xs * cc - xc * sc) / determinant;
  const cosinePart = (xc * ss - xs * sc) / determinant;
  const rest = middle.reduce((sum, x, i) => {
    const tone = sinePart * Math.sin(step * (start + i)) + cosinePart * Math.cos(step * (start + i));
    return sum + (x - tone) ** 2;
  }, 0);
  return {
    level: 20 * Math.log10(Math.hypot(sinePart, cosinePart)),
    rest: 10 * Math.log10((2 * rest) / middle.length),
    phase: Math.atan2(cosinePart, sinePart),
  };
}

describe('sample rate conversion', () => {
  it.each([
    { quality: 50, pass: 0.9, floor: -100 },
    { quality: 100, pass: 0.95, floor: -130 },
  ])(
    'is flat up to $pass of the band with $floor dB of images at quality $quality',
    ({ quality, pass, floor }) => {
      const ratios = [
        [44100, 48000],
        [48000, 44100],
        [96000, 48000],
        [44100, 192000],
        [192000, 44100],
        [48000, 8000],
        [44100, 44101],
        [44100, 40123.5],
      ];
      for (const [from, to] of ratios) {
        const band = Math.min(from, to) / 2;
        for (const part of [0.02, 0.5, pass]) {
          const tone = measureTone(
            dsp.resample(sine(part * band, from, from / 2), from, to, undefined, { quality }),
            part * band,
            to,
          );
          expect(Math.abs(tone.level), `${from} to ${to} at ${part}`).toBeLessThan(0.01);
          expect(tone.rest, `${from} to ${to} at ${part}`).toBeLessThan(floor);
          expect(Math.abs(tone.phase), `${from} to ${to} at ${part}`).toBeLessThan(1e-5);
        }
        if (from < 1.1 * to) continue;
        const folded = dsp.resample(sine(1.01 * band, from, from / 2), from, to, undefined, { quality });
        expect(Math.max(...folded.subarray(folded.length * 0.3, folded.length * 0.7))).toBeLessThan(
          10 ** (floor / 20),
        );
      }
    },
  );

  it('aliases the top of the band without the filter', () => {
    const signal = sine(24_200, 96000, 48000);
    const peak = (filter: boolean) =>
      Math.max(...dsp.resample(signal, 96000, 48000, undefined, { filter }).subarray(8000, 16000));
    expect(peak(true)).toBeLessThan(1e-5);
    expect(peak(false)).toBeGreaterThan(0.1);
  });

  it('gives the same samples and the exact length for blocks of any size', () => {
    const { x } = dsp;
    for (const [from, to] of [
      [44100, 48000],
      [48000, 11025],
      [384000, 8000],
      [8000, 192000],
    ]) {
      const signal = Float32Array.from({ length: 150_001 }, (_, i) => Math.sin(i * i * 1e-5));
      const whole = dsp.resample(signal, from, to, undefined, { quality: 100 });
      expect(whole.length).toBe(Math.round((signal.length * to) / from));

      for (const piece of [65536, 777]) {
        const room = Math.ceil((65536 * to) / from) + 1024;
        const input = dsp.floats(65536);
        const output = dsp.floats(room);
        const resampler = x.rs_new_q(from, to, 100, 1);
        const streamed = new Float32Array(whole.length);
        let length = 0;
        const collect = (count: number) => {
          streamed.set(output.view().subarray(0, count), length);
          length += count;
        };
        for (let start = 0; start < signal.length; start += piece) {
          const part = signal.subarray(start, start + piece);
          input.view().set(part);
          collect(x.rs_process(resampler, input.ptr, part.length, output.ptr, room));
        }
        collect(x.rs_flush(resampler, output.ptr, room));
        x.rs_free(resampler);
        input.free();
        output.free();
        expect(length, `${from} to ${to}`).toBe(whole.length);
        expect(streamed.every((sample, i) => sample === whole[i])).toBe(true);
      }
    }
  });

  it('follows a changing input rate without a seam', () => {
    const { x } = dsp;
    for (const [rate, to] of [
      [48000, 48000],
      [44100, 48000],
    ]) {
      const tone = sine(5000, rate, 3 * rate);
      const input = dsp.floats(4096);
      const output = dsp.floats(8192);
      const resampler = x.rs_new_q(rate, to, 100, 1);
      let [place, count, error] = [0, 0, 0];
      const compare = (written: number, from: number) => {
        for (const sample of output.view().subarray(0, written)) {
          const isEdge = place < 2000 || place > tone.length - 2000;
          const expected = Math.sin((2 * Math.PI * 5000 * place) / rate);
          if (!isEdge) error = Math.max(error, Math.abs(sample - expected));
          place += from / to;
          count++;
        }
      };
      let from = rate;
      for (let start = 0; start < tone.length; start += 4096) {
        const piece = tone.subarray(start, start + 4096);
        input.view().set(piece);
        compare(x.rs_process(resampler, input.ptr, piece.length, output.ptr, 8192), from);
        from = rate * (1 + 1e-3 * Math.sin(start));
        x.rs_tune(resampler, from);
      }
      compare(x.rs_flush(resampler, output.ptr, 8192), from);
      x.rs_free(resampler);
      expect(error, `${rate} to ${to}`).toBeLessThan(1e-6);
      expect(Math.abs(place - tone.length)).toBeLessThanOrEqual(1);
      expect(count).toBeGreaterThan(0);
    }
  });
});
