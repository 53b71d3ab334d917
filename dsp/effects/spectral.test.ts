import { describe, expect, it } from 'vitest';
import { autoPhaseCorrection } from '../../src/effects/catalogue/auto-phase-correction';
import { centerChannelExtractor } from '../../src/effects/catalogue/center-channel-extractor';
import { fftFilter } from '../../src/effects/catalogue/fft-filter';
import { graphicPhaseShifter } from '../../src/effects/catalogue/graphic-phase-shifter';
import { applyEffect, dsp, levelAt, makeEffect, pinkNoise, process, sine, testKinds } from './test-effect';

const rate = 48000;

describe('frame sizes', () => {
  it.each([
    { kind: 16, index: 0, sizes: [512, 1024, 2048, 8192, 16384, 32768] },
    { kind: 111, index: 10, sizes: [1024, 2048, 8192, 16384] },
    { kind: 112, index: 1, sizes: [256, 512, 1024, 4096, 8192, 16384] },
    { kind: 131, index: 5, sizes: [512, 1024, 4096, 8192] },
    { kind: 134, index: 6, sizes: [256, 512, 2048, 4096, 8192] },
    { kind: 135, index: 6, sizes: [512, 1024, 2048, 8192, 16384] },
    { kind: 137, index: 4, sizes: [512, 1024, 4096, 8192] },
  ])('kind $kind has the frame size as its latency', ({ kind, index, sizes }) => {
    const { neutral, neutralData, data } = testKinds.find((each) => each.kind === kind)!;
    for (const size of sizes) {
      const effect = makeEffect(kind, neutral!.with(index, size), { data: neutralData ?? data });
      expect(dsp.x.fx_latency(effect)).toBe(size);
      const input = pinkNoise(size + 3000);
      const [output] = process(effect, [input, input], [128]);
      const change = output.subarray(size).map((sample, i) => Math.abs(sample - input[i]));
      expect(Math.max(...change)).toBeLessThan(1e-6);
      dsp.x.fx_free(effect);
    }
  });
});

/** The change of a sine in the left channel, in dB, and its phase shift in degrees. */
function response(output: Float32Array, frequency: number) {
  let re = 0;
  let im = 0;
  const [from, to] = [rate / 2, rate];
  for (let i = from; i < to; i++) {
    const angle = (2 * Math.PI * frequency * i) / rate;
    re += output[i] * Math.sin(angle);
    im += output[i] * Math.cos(angle);
  }
  const peak = (2 * Math.hypot(re, im)) / (to - from);
  return { change: 20 * Math.log10(peak) + 6, turn: (Math.atan2(im, re) * 180) / Math.PI };
}

describe('drawn curves', () => {
  const notch = [20, 950, 1000, 1050, 20_000].map((f) => ({ f, g: f === 1000 ? -30 : 0 }));
  it.each([
    ...fftFilter.presets,
    { name: 'a narrow notch', values: { fftSize: 32_768, curve: notch, spline: true } },
  ])('the FFT Filter has the frequency response "$name"', ({ values }) => {
    // No frequency is at a corner of the curve, where the response is smoother than the drawn one.
    const frequencies = [160, 600, 990, 2000, 4500, 5500, 10000, 16000];
    const drawn = fftFilter.response!({ ...defaults(fftFilter), ...values } as never, frequencies, rate);
    frequencies.forEach((frequency, i) => {
      const [output] = applyEffect(fftFilter, values, [sine(frequency, -6, 1.5 * rate)]);
      const { change, turn } = response(output, frequency);
      expect(Math.abs(change - drawn[i]), `${frequency} Hz`).toBeLessThan(0.1);
      expect(Math.abs(turn)).toBeLessThan(0.1);
    });
  });

  it('the Graphic Phase Shifter shifts phases and preserves levels', () => {
    const points = (...pairs: number[][]) => pairs.map(([f, g]) => ({ f, g }));
    const lows = points([20, 180], [150, 180], [300, 0], [20000, 0]);
    for (const [curve, frequency, left, right] of [
      [points([20, 90], [20000, 90]), 200, 90, 0],
      [points([20, 90], [20000, 90]), 12000, 90, 0],
      [points([20, 0], [500, 60], [2000, -60], [20000, -60]), 1000, 0, 0],
      [points([20, 0], [500, 60], [2000, -60], [20000, -60]), 3000, -60, 0],
      [lows, 80, 180, 0],
    ] as const) {
      const input = sine(frequency, -6, 1.5 * rate);
      const outputs = applyEffect(graphicPhaseShifter, { curve }, [input, input]);
      [left, right].forEach((expected, c) => {
        const { change, turn } = response(outputs[c], frequency);
        expect(Math.abs(Math.abs(turn) - Math.abs(expected))).toBeLessThan(1);
        expect(Math.abs(change)).toBeLessThan(0.2);
      });
    }
  });
});

describe('the Center Channel Extractor', () => {
  const tone = (frequency: number) => sine(frequency, -18, rate);
  const mix = (...parts: Float32Array[]) =>
    parts[0].map((_, i) => parts.reduce((sum, part) => sum + part[i], 0));
  const late = (samples: Float32Array, frames: number) => {
    const result = new Float32Array(samples.length);
    result.set(samples.subarray(0, samples.length - frames), frames);
    return result;
  };
  // 500 Hz is in the centre, 900 on the left, 1500 on the right, 2200 inverted, and 3100 half right and 1 ms late
  // there.
  const third = Math.tan(Math.PI / 8);
  const left = mix(
    tone(500),
    tone(900),
    tone(2200),
    tone(3100).map((sample) => sample * third),
  );
  const right = mix(
    tone(500),
    tone(1500),
    tone(2200).map((sample) => -sample),
    late(tone(3100), 48),
  );

  it.each([
    { name: 'Center', values: {}, removes: 500 },
    { name: 'Left', values: { target: 1 }, removes: 900 },
    { name: 'Right', values: { target: 2 }, removes: 1500 },
    { name: 'Surround', values: { target: 3 }, removes: 2200 },
    { name: 'Custom', values: { target: 4, pan: 50, delay: 1 }, removes: 3100 },
    { name: 'a range without it', values: { range: 3 }, removes: 0 },
  ])('removes or isolates $name', ({ values, removes }) => {
    const without = applyEffect(centerChannelExtractor, { ...values, centerLevel: -48 }, [left, right]);
    const alone = applyEffect(centerChannelExtractor, { ...values, sideLevel: -48 }, [left, right]);
    for (const frequency of [500, 900, 1500, 2200, 3100]) {
      const level = ([l, r]: Float32Array[]) =>
        Math.max(levelAt(l.subarray(9600, 38400), frequency), levelAt(r.subarray(9600, 38400), frequency)) +
        18;
      const [quiet, loud] = frequency === removes ? [without, alone] : [alone, without];
      expect(level(quiet), `${frequency} Hz`).toBeLessThan(-35);
      expect(Math.abs(level(loud)), `${frequency} Hz`).toBeLessThan(0.5);
    }
  });
});

describe('Automatic Phase Correction', () => {
  const noise = pinkNoise(2 * rate);
  /** The difference between aligned channels relative to their level, in dB. */
  const difference = ([left, right]: Float32Array[]) => {
    let [apart, all] = [0, 0];
    for (let i = 4800; i < Math.min(1.9 * rate, left.length); i++) {
      apart += (left[i] - right[i]) ** 2;
      all += left[i] ** 2;
    }
    return 10 * Math.log10(apart / all + 1e-15);
  };

  it.each([3, 40, 200, -150])('aligns channels that are %i samples apart', (lag) => {
    const ahead = noise.subarray(Math.max(0, lag));
    const behind = noise.subarray(Math.max(0, -lag));
    const length = Math.min(ahead.length, behind.length);
    const input = [ahead.subarray(0, length), behind.subarray(0, length)];
    for (const channel of [0, 1, 2]) {
      const output = applyEffect(autoPhaseCorrection, { channel }, input);
      expect(difference(output)).toBeLessThan(-40);
      // The other channel is unchanged.
      if (channel < 2) expect(difference([output[1 - channel], input[1 - channel]])).toBeLessThan(-100);
    }
  });

  it.each([
    { sound: 'a chord', tones: [196, 247, 294, 392], other: 2 },
    { sound: 'a single string', tones: [82], other: 8 },
  ])('never aligns $sound from spaced microphones', ({ tones, other }) => {
    // Each microphone receives every partial at another time, as with a piano.
    const partials = tones.flatMap((tone) => [1, 2, 3, 4, 5, 6].map((k) => ({ tone, k })));
    const microphone = (place: number) =>
      Float32Array.from({ length: rate }, (_, i) =>
        partials.reduce(
          (sum, { tone, k }) =>
            sum + (0.03 / k) * Math.sin((2 * Math.PI * tone * k * i) / rate + place * tone * k ** 2),
          0,
        ),
      );
    const input = [microphone(1), microphone(other)];
    const output = applyEffect(autoPhaseCorrection, {}, input);
    input.forEach((samples, c) => expect(difference([samples, output[c]])).toBeLessThan(-100));
  });

  it('never aligns uncorrelated channels, also with fast tracking', () => {
    const dark = (samples: Float32Array) => {
      let low = 0;
      return samples.map((sample) => (low += (sample - low) / 100));
    };
    const rumble = dark(dark(pinkNoise(4 * rate)));
    const input = [rumble.slice(0, 2 * rate), rumble.slice(2 * rate)];
    const output = applyEffect(autoPhaseCorrection, { resolution: 80, analysisSize: 1024 }, input);
    input.forEach((samples, c) => expect(difference([samples, output[c]])).toBeLessThan(-100));
  });

  it('aligns the phases of bands', () => {
    let [last, turned] = [0, 0];
    const allPass = noise.map((sample) => {
      turned = last + 0.9 * (turned - sample);
      last = sample;
      return turned;
    });
    expect(difference(applyEffect(autoPhaseCorrection, {}, [noise, allPass]))).toBeGreaterThan(-20);
    expect(difference(applyEffect(autoPhaseCorrection, { alignBands: true }, [noise, allPass]))).toBeLessThan(
      -20,
    );
  });

  it('shifts by fractions of a sample, and balances the levels', () => {
    const input = sine(5000, -12, rate);
    const [left, right] = applyEffect(autoPhaseCorrection, { globalShift: false, leftShift: 50 }, [
      input,
      input,
    ]);
    expect(response(left, 5000).turn).toBeCloseTo(-90, 0);
    expect(response(right, 5000).turn).toBeCloseTo(0, 3);
    const lopsided = [noise, noise.map((sample) => sample / 2)];
    expect(difference(applyEffect(autoPhaseCorrection, { centerPan: true }, lopsided))).toBeLessThan(-30);
  });
});

function defaults({ params }: typeof fftFilter): Record<string, unknown> {
  return Object.fromEntries(params.map((param) => [param.id, param.default]));
}
