import { describe, expect, it } from 'vitest';
import { SampleChannel } from '../../src/audio/samples';
import { adaptiveNoiseReduction } from '../../src/effects/catalogue/adaptive-noise-reduction';
import { denoise } from '../../src/effects/catalogue/denoise';
import { dereverb } from '../../src/effects/catalogue/dereverb';
import { hissReduction } from '../../src/effects/catalogue/hiss-reduction';
import { noiseReduction } from '../../src/effects/catalogue/noise-reduction';
import type { EffectDefinition } from '../../src/effects/definition';
import { noiseFloorCurve } from '../../src/effects/noise-floor';
import { measureNoisePrint } from '../../src/effects/noise-print';
import type { EffectValues } from '../../src/effects/params';
import { applyEffect, dsp, levelAt, sine } from './test-effect';

const rate = 48000;
const second = rate;

/** White noise with a level in dB. Each seed gives different samples. */
function noise(length: number, decibels: number, seed = 1): Float32Array {
  let state = seed;
  const random = () => (state = (state * 48271) % 2147483647) / 2147483647;
  const size = 10 ** (decibels / 20);
  return Float32Array.from({ length }, () => {
    return size * Math.sqrt(-2 * Math.log(random())) * Math.cos(2 * Math.PI * random());
  });
}

function level(samples: Float32Array): number {
  return 10 * Math.log10(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length + 1e-20);
}

function sum(first: Float32Array, second: Float32Array): Float32Array {
  return first.map((sample, i) => sample + second[i]);
}

/** A document whose noise print was captured from `sound`. */
async function printOf(sound: Float32Array, soundRate = rate, fftSize = 4096) {
  const channels = [SampleChannel.fromSamples(sound)];
  return {
    sampleRate: soundRate,
    noisePrint: await measureNoisePrint(dsp, channels, soundRate, { fftSize }),
  };
}

/** Noise with a tone that starts twice, like a voice with pauses. */
const hiss = noise(4 * second, -50, 7);
const voice = sine(997, -12, hiss.length).map((sample, i) => (i % (2 * second) < second ? 0 : sample));
const recording = sum(hiss, voice);

describe.each<{ effect: EffectDefinition; values: EffectValues; only?: string; least: number }>([
  {
    effect: noiseReduction,
    values: noiseReduction.presets.find(({ name }) => name === 'Maximum Removal')!.values,
    only: 'noiseOnly',
    least: 40,
  },
  { effect: noiseReduction, values: {}, only: 'noiseOnly', least: 11.5 },
  { effect: hissReduction, values: {}, only: 'hissOnly', least: 17 },
  {
    effect: hissReduction,
    values: { noiseFloor: -3, reduceBy: 10, transition: 4, fftSize: 1024 },
    least: 9.5,
  },
  { effect: denoise, values: { amount: 60 }, only: 'noiseOnly', least: 22 },
  { effect: adaptiveNoiseReduction, values: { reduceBy: 24 }, least: 22 },
  { effect: adaptiveNoiseReduction, values: { reduceBy: 24, highQuality: true }, least: 22 },
])('$effect.name with $values', ({ effect, values, only, least }) => {
  it('attenuates noise and preserves a tone', async () => {
    const doc = await printOf(noise(second, -50));
    const [output] = applyEffect(effect, values, [recording], { doc });
    // The noise before the first tone, and that after it.
    for (const start of [0, 2.4 * second]) {
      const pause = [start, start + 0.5 * second] as const;
      expect(level(output.subarray(...pause)) - level(recording.subarray(...pause))).toBeLessThan(-least);
    }
    const tone = [1.2 * second, 1.8 * second] as const;
    expect(levelAt(output.subarray(...tone), 997)).toBeCloseTo(levelAt(recording.subarray(...tone), 997), 1);
    const attack = [second, 1.02 * second] as const;
    expect(level(output.subarray(...attack)) - level(recording.subarray(...attack))).toBeGreaterThan(-0.5);
  });

  it('starts in the middle of a sound without a dip', async () => {
    const doc = await printOf(noise(second, -50));
    const middle = recording.subarray(1.5 * second);
    const [output] = applyEffect(effect, values, [middle], { doc });
    const dip = output.subarray(0, 0.1 * second).map((sample, i) => sample - middle[i]);
    expect(level(dip) - level(middle.subarray(0, 0.1 * second))).toBeLessThan(-30);
  });

  it.runIf(only)('outputs only the removed noise, if asked', async () => {
    const doc = await printOf(noise(second, -50));
    const [kept] = applyEffect(effect, values, [recording], { doc });
    const [taken] = applyEffect(effect, { ...values, [only!]: true }, [recording], { doc });
    const rest = sum(kept, taken).map((sample, i) => sample - recording[i]);
    expect(level(rest)).toBeLessThan(-120);
  });
});

describe('a noise print', () => {
  const hum = (length: number, at = rate, seed = 1) =>
    sum(noise(length, -50, seed), sine(150, -30, length, at));

  it.each([
    { soundRate: 48000, size: 1024 },
    { soundRate: 48000, size: 16384 },
    { soundRate: 44100, size: 4096 },
  ])('of $size frames at $soundRate Hz is valid for frames of any size', async ({ soundRate, size }) => {
    const doc = await printOf(hum(soundRate, soundRate), soundRate, size);
    const input = hum(2 * second, rate, 5);
    for (const fftSize of [512, 2048, 16384]) {
      const [output] = applyEffect(noiseReduction, { reduction: 100, reduceBy: 30, fftSize }, [input], {
        doc,
      });
      expect(level(output) - level(input), `${fftSize}`).toBeLessThan(-25);
    }
  });

  it('is applied by channel, and its last channel to all further ones', () => {
    const bins = 2049;
    const print = (...levels: number[]) => {
      const channels = levels.map((decibels) => new Float32Array(bins).fill(10 ** (decibels / 10)));
      return {
        sampleRate: rate,
        noisePrint: { id: 1, rate, fftSize: 4096, frames: 9, seconds: 1, channels },
      };
    };
    const input = [0, 1, 2].map((seed) => noise(second, -50, seed + 2));
    // White noise at -50 dB has about -82 dB in each bin.
    const output = applyEffect(noiseReduction, { reduction: 100 }, input, { doc: print(-120, -80) });
    const changes = output.map((samples, c) => Math.round(level(samples) - level(input[c])) + 0);
    expect(changes).toEqual([0, -20, -20]);
  });
});

describe('a noise floor', () => {
  it('is applied to the channel that it was captured for', async () => {
    const { noisePrint } = await printOf(noise(second, -50));
    const floor = noiseFloorCurve(noisePrint.channels[0], noisePrint.fftSize, rate);
    const input = [noise(second, -50, 3), noise(second, -50, 4)];
    for (const fftSize of [512, 8192]) {
      const values = { floorLeft: floor, floorRight: floor.map(({ f, g }) => ({ f, g: g - 30 })), fftSize };
      const [left, right] = applyEffect(hissReduction, values, input);
      expect(level(left) - level(input[0])).toBeLessThan(-16);
      expect(level(right) - level(input[1])).toBeGreaterThan(-0.1);
    }
  });

  it('ignores a sustained tone, and follows growing noise', () => {
    const long = noise(12 * second, -60).map((sample, i) => (i < 6 * second ? sample : 6 * sample));
    const input = sum(long, sine(440, -25, long.length));
    const [output] = applyEffect(denoise, { amount: 50 }, [input]);
    const end = output.subarray(11 * second);
    expect(levelAt(end, 440)).toBeCloseTo(-25, 1);
    expect(levelAt(end, 7000)).toBeLessThan(levelAt(input.subarray(11 * second), 7000) - 15);
  });

  it('ignores a dense sustained chord', () => {
    // Each note is played by five players who are slightly out of tune.
    const input = noise(3 * second, -60);
    [220, 277, 330, 440].forEach((note, n) => {
      for (let player = 0; player < 5; player++) {
        const hertz = note * (1 + 0.004 * Math.sin(9 * n + 5 * player));
        for (let partial = 1; partial * hertz < 4000; partial++) {
          const step = (2 * Math.PI * partial * hertz) / rate;
          for (let i = 0; i < input.length; i++)
            input[i] += (0.01 / partial) * Math.sin(step * i + player + n);
        }
      }
    });
    for (const effect of [denoise, hissReduction, adaptiveNoiseReduction]) {
      const [output] = applyEffect(effect, {}, [input]);
      for (const start of [0, 2 * second]) {
        const part = input.subarray(start, start + 0.5 * second);
        const lost = part.map((sample, i) => output[start + i] - sample);
        expect(level(lost) - level(part), `${effect.name} from ${start}`).toBeLessThan(-20);
      }
    }
  });

  it('contains rumble with a steep spectrum', () => {
    let [once, twice] = [0, 0];
    const rumble = noise(4 * second, 0).map((sample) => {
      once += 0.01 * (sample - once);
      twice += 0.01 * (once - twice);
      return twice;
    });
    const [output] = applyEffect(denoise, { amount: 60, focus: 1 }, [rumble]);
    expect(level(output.subarray(2 * second)) - level(rumble.subarray(2 * second))).toBeLessThan(-12);
  });

  it('contains rumble under a voice, from its first pause on', () => {
    let low = 0;
    const rumble = noise(9 * second, -30).map((sample) => (low += 0.03 * (sample - low)));
    let phase = 0;
    // After 0.6 s of silence, syllables for 2.4 s and a pause of 0.6 s, repeatedly.
    const speech = rumble.map((_, i) => {
      const time = i / rate - 0.6;
      phase += (2 * Math.PI * (110 + 15 * Math.sin(3 * time))) / rate;
      if (time < 0 || time % 3 > 2.4) return 0;
      const partials = Array.from({ length: 20 }, (_, k) => Math.sin((k + 1) * phase) / (k + 1));
      return 0.2 * Math.sin(Math.PI * 4 * time) ** 2 * partials.reduce((total, partial) => total + partial);
    });
    for (const effect of [denoise, hissReduction, adaptiveNoiseReduction]) {
      const [output] = applyEffect(effect, {}, [sum(speech, rumble)]);
      for (const pause of [3.2, 6.2]) {
        const part = [pause * second, (pause + 0.3) * second] as const;
        const change = level(output.subarray(...part)) - level(rumble.subarray(...part));
        expect(change, `${effect.name} after ${pause} s`).toBeLessThan(-11);
      }
    }
  });

  it('persists in digital silence between cuts', () => {
    const hiss = noise(6 * second, -35).fill(0, 3 * second + 100, 4 * second + 333);
    const after = [4 * second + 333, 4.1 * second] as const;
    for (const effect of [denoise, hissReduction, adaptiveNoiseReduction]) {
      const [output] = applyEffect(effect, {}, [hiss]);
      const later = level(output.subarray(5 * second));
      expect(level(output.subarray(...after)) - later, effect.name).toBeLessThan(1);
    }
  });

  it('returns after a fade with its noise, and not with drums of the same spectrum', () => {
    const fade = (i: number) => Math.min(1, Math.abs(i / second - 4) / 0.3);
    const hiss = noise(6 * second, -35).map((sample, i) => sample * fade(i));
    const drums = noise(6 * second, -15, 5).map((sample, i) => {
      return sample * fade(i) * 10 ** (-8 * ((i / second) % 0.5));
    });
    const music = hiss.map((sample, i) => (i < 4 * second ? sample : drums[i]));
    const after = [4.4 * second, 5 * second] as const;
    for (const effect of [denoise, hissReduction, adaptiveNoiseReduction]) {
      const [silenced] = applyEffect(effect, {}, [hiss]);
      const change = level(silenced.subarray(...after)) - level(hiss.subarray(...after));
      expect(change, effect.name).toBeLessThan(-11);
      const [preserved] = applyEffect(effect, {}, [music]);
      const lost = preserved.map((sample, i) => sample - music[i]);
      expect(level(lost.subarray(...after)) - level(music.subarray(...after)), effect.name).toBeLessThan(-40);
    }
  });

  it('is only applied in the selected frequency range', () => {
    const input = noise(2 * second, -50);
    for (const [focus, low, mid, high] of [
      [1, -20, 0, 0],
      [2, 0, -20, 0],
      [3, 0, 0, -20],
      [4, -20, 0, -20],
    ]) {
      const [output] = applyEffect(denoise, { amount: 50, focus }, [input]);
      [low, mid, high].forEach((expected, i) => {
        const frequency = [200, 1500, 9000][i];
        const change = levelAt(output, frequency) - levelAt(input, frequency);
        expect(Math.abs(change - expected)).toBeLessThan(1);
      });
    }
  });
});

describe('DeReverb', () => {
  // A burst of noise in a room that rings for 0.6 s.
  const burst = noise(second, -20).map((sample, i) => (i < 0.1 * second ? sample : 0));
  const tail = noise(second, -26, 9).map((sample, i) => sample * 10 ** ((-3 * i) / (0.6 * second)));
  const input = sum(burst, tail);
  const change = (output: Float32Array, from: number, to: number) =>
    level(output.subarray(from * second, to * second)) - level(input.subarray(from * second, to * second));

  it('attenuates the tail and not the direct sound', () => {
    const [output] = applyEffect(dereverb, { decay: 600 }, [input]);
    expect(level(output.subarray(0, 0.1 * second)) - level(burst.subarray(0, 0.1 * second))).toBeGreaterThan(
      -0.8,
    );
    expect(change(output, 0.2, 0.4)).toBeLessThan(-8);
  });

  describe('with strokes', () => {
    // Two strokes per second, each of which decays by 60 dB in 0.1 s, with a tail that does so in 0.6 s.
    const after = (i: number) => Math.max(0, (i % (0.5 * second)) - 0.15 * second) / second;
    const strokes = noise(6 * second, -20).map((sample, i) => sample * 10 ** (-30 * after(i)));
    const tails = noise(6 * second, -26, 9).map((sample, i) => sample * 10 ** (-5 * after(i)));
    const wet = sum(strokes, tails);
    const tailFrom = (samples: Float32Array, start: number) =>
      level(samples.subarray((start + 0.22) * second, (start + 0.42) * second));

    it('preserves a dry recording', () => {
      const [output] = applyEffect(dereverb, { decay: 600 }, [strokes]);
      const lost = output.map((sample, i) => sample - strokes[i]).subarray(2 * second);
      expect(level(lost) - level(strokes.subarray(2 * second))).toBeLessThan(-18);
    });

    it('preserves drums that decay like a small room', () => {
      const drums = noise(6 * second, -20).map(
        (sample, i) => sample * 10 ** ((-3 * (i % (0.5 * second))) / (0.3 * second)),
      );
      const [output] = applyEffect(dereverb, { decay: 400 }, [drums]);
      const lost = output.map((sample, i) => sample - drums[i]).subarray(2 * second);
      expect(level(lost) - level(drums.subarray(2 * second))).toBeLessThan(-18);
    });

    it('attenuates the tail alike before and after silence', () => {
      const cut = wet.map((sample, i) => (i > 2.55 * second && i < 3.05 * second ? 0 : sample));
      const [whole, resumed] = [wet, cut].map(
        (samples) => applyEffect(dereverb, { decay: 600, amount: 100 }, [samples])[0],
      );
      expect(tailFrom(whole, 3) - tailFrom(wet, 3)).toBeLessThan(-10);
      expect(tailFrom(resumed, 3) - tailFrom(whole, 3)).toBeLessThan(1);
    });
  });

  it.each([8000, 96_000])('attenuates tails at %i Hz, and keeps its latency', (rate) => {
    const ringing = noise(2 * rate, -20).map((sample, i) => {
      const after = Math.max(0, (i % (0.5 * rate)) / rate - 0.15);
      return sample * (10 ** (-30 * after) + 0.5 * 10 ** (-5 * after));
    });
    const [dry, same] = [50, 0].map(
      (amount) => applyEffect(dereverb, { decay: 600, amount }, [ringing], { rate })[0],
    );
    const tail = (samples: Float32Array) => level(samples.subarray(1.22 * rate, 1.42 * rate));
    expect(tail(dry) - tail(ringing)).toBeLessThan(-10);
    expect(level(same.map((sample, i) => sample - ringing[i]))).toBeLessThan(-120);
  });

  it('attenuates more up to its full amount', () => {
    const [half, most, full] = [50, 75, 100].map((amount) => {
      const [output] = applyEffect(dereverb, { decay: 600, amount }, [input]);
      return change(output, 0.12, 0.3);
    });
    expect(most).toBeLessThan(half - 0.5);
    expect(full).toBeLessThan(most - 0.5);
  });

  it('preserves a sustained note', () => {
    const note = sine(440, -12, 2 * second);
    const [output] = applyEffect(dereverb, { decay: 1500 }, [note]);
    expect(levelAt(output.subarray(second), 440)).toBeGreaterThan(-16);
  });

  describe('preserves sustained sound:', () => {
    const notes = new Float32Array(4 * second);
    [196, 247, 294, 392, 330, 262, 220, 294].forEach((hertz, note) => {
      const start = (note * second) / 2;
      for (let partial = 1; partial < 12; partial++) {
        const step = (2 * Math.PI * partial * hertz) / rate;
        for (let i = start; i < Math.min(start + 1.5 * second, notes.length); i++) {
          const time = i - start;
          notes[i] +=
            (0.1 / partial) * Math.exp((-time * (1 + partial / 4)) / 40_000) * Math.sin(step * time);
        }
      }
    });
    it.each([
      { name: 'rain', sound: noise(4 * second, -20) },
      { name: 'decaying notes', sound: notes },
    ])('$name', ({ sound }) => {
      const [output] = applyEffect(dereverb, { decay: 400 }, [sound]);
      const lost = output.map((sample, i) => sample - sound[i]);
      expect(level(sound) - level(lost)).toBeGreaterThan(25);
    });
  });

  it('finds no tail in rain', () => {
    const rain = noise(8 * second, -20);
    const [output] = applyEffect(dereverb, {}, [rain]);
    expect(level(output.subarray(6 * second)) - level(rain.subarray(6 * second))).toBeGreaterThan(-0.5);
  });

  it('compensates the loss of level with Auto Gain', () => {
    const ringing = noise(4 * second, -20).map(
      (sample, i) => sample * 10 ** ((-3 * (i % 24000)) / (0.6 * second)),
    );
    const [plain, lifted] = [false, true].map((autoGain) => {
      const [output] = applyEffect(dereverb, { decay: 600, amount: 100, autoGain }, [ringing]);
      return level(output.subarray(2 * second)) - level(ringing.subarray(2 * second));
    });
    expect(plain).toBeLessThan(-0.5);
    expect(Math.abs(lifted)).toBeLessThan(0.3);
  });
});

it('noise between percussive notes is removed from the first one on', () => {
  const strokes = noise(4 * second, 0, 3).map((grain, i) => {
    const time = i % (0.5 * second);
    const partials = [180, 431, 770, 1730, 3100].map((hertz, k) => {
      return (Math.sin((2 * Math.PI * hertz * time) / rate) * Math.exp((-time * (1 + k)) / 8000)) / (1 + k);
    });
    const tones = partials.reduce((total, partial) => total + partial, 0);
    return 0.3 * (tones + 0.02 * Math.exp(-time / 600) * grain);
  });
  const input = sum(strokes, noise(strokes.length, -40, 9));
  const [output] = applyEffect(denoise, {}, [input]);
  const errorOf = (samples: Float32Array) => level(samples.map((sample, i) => sample - strokes[i]));
  expect(errorOf(input) - errorOf(output)).toBeGreaterThan(9.5);
});

it('noise under uninterrupted notes is derived from that above them', () => {
  const chords = new Float32Array(4 * second);
  [196, 247, 294, 392, 220, 262, 330, 440].forEach((hertz, note) => {
    const start = note < 4 ? 0 : 2 * second;
    for (let partial = 1; partial * hertz < 7000; partial++) {
      const step = (2 * Math.PI * partial * hertz) / rate;
      for (let i = start; i < start + 2 * second; i++) {
        const time = i - start;
        chords[i] +=
          (0.1 / partial ** 1.5) * Math.exp((-time * (1 + partial / 4)) / 60_000) * Math.sin(step * time);
      }
    }
  });
  const input = sum(chords, noise(chords.length, -45, 9));
  const errorOf = (samples: Float32Array) => level(samples.map((sample, i) => sample - chords[i]));
  for (const effect of [denoise, hissReduction]) {
    const [output] = applyEffect(effect, {}, [input]);
    expect(errorOf(input) - errorOf(output), effect.name).toBeGreaterThan(8.6);
  }
});
