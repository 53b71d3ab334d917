import { describe, expect, it } from 'vitest';
import { dsp, levelAt, makeEffect, peakOf, pinkNoise, process, rmsOf, sine } from '../effects/test-effect';

const rate = 48000;
const length = 100_000;
const x = dsp.x;

/** Runs an export that changes samples in place on a copy. */
function change(samples: Float32Array, run: (ptr: number, count: number) => unknown): Float32Array {
  const copy = dsp.copyIn(samples);
  run(copy.ptr, copy.n);
  const changed = copy.view().slice();
  copy.free();
  return changed;
}

function errorOf(samples: Float32Array, expected: Float32Array): number {
  return 20 * Math.log10(rmsOf(samples.map((sample, i) => sample - expected[i])) + 1e-12);
}

/** Decaying tones that start again, over a little noise. */
const music = pinkNoise(length, 3).map((noise, i) => {
  const loudness = 0.2 * Math.exp((-4 * (i % 24_000)) / rate);
  const tone = (hertz: number) => Math.sin((2 * Math.PI * hertz * i) / rate);
  return 0.05 * noise + loudness * (tone(220) + 0.5 * tone(661) + 0.1 * tone(3300));
});

/** Adds clicks at irregular distances of about a thousand samples. */
function withClicks(samples: Float32Array, shape: (i: number) => number, width: number): Float32Array {
  const clicked = samples.slice();
  for (let at = 2000; at < length - 2000; at += 900 + ((at * 7919) % 211)) {
    for (let i = 0; i < width; i++) clicked[at + i] += shape(i);
  }
  return clicked;
}

const declick = (maxLength: number) => (ptr: number, count: number) =>
  x.rs_declick(ptr, count, 8, 10.4, maxLength, 0.5, 2);

function playThroughRemover(samples: Float32Array): Float32Array {
  const remover = makeEffect(136, [30, 40]);
  const latency = x.fx_latency(remover);
  const input = new Float32Array(length + latency);
  input.set(samples);
  const [output] = process(remover, [input, input], [128]);
  x.fx_free(remover);
  return output.subarray(latency);
}

describe('clicks', () => {
  it.each([
    { name: 'single samples', sound: music, shape: () => 0.5, width: 1, error: -75 },
    {
      name: 'single samples in a pure tone',
      sound: sine(440, -20, length),
      shape: () => 0.5,
      width: 1,
      error: -100,
    },
    {
      name: 'bursts',
      sound: music,
      shape: (i: number) => 0.3 * Math.cos(i * i) * 0.8 ** i,
      width: 15,
      error: -57,
    },
    { name: 'pops', sound: music, shape: (i: number) => 0.4 * 0.9 ** i, width: 40, error: -43 },
  ])('are repaired, offline and in real time: $name', ({ sound, shape, width, error }) => {
    const clicked = withClicks(sound, shape, width);
    const offline = change(clicked, declick(64));
    expect(errorOf(offline, sound)).toBeLessThan(error);
    expect(errorOf(playThroughRemover(clicked), sound)).toBeLessThan(error);
    expect(offline.subarray(0, 1900)).toEqual(sound.subarray(0, 1900));
  });

  it('are repaired, though they ring and are the only loud sounds', () => {
    const hiss = pinkNoise(length, 13).map((noise) => 0.001 * noise);
    const clicked = hiss.slice();
    const pop = (i: number) =>
      i < 12 ? 0.8 * Math.sin((i + 0.5) / 4) : 0.1 * 0.97 ** (i - 12) * Math.cos(i / 3);
    for (let at = 2000; at < length - 2000; at += 8000) {
      for (let i = 0; i < 200; i++) clicked[at + i] += pop(i);
    }
    expect(errorOf(clicked, hiss) - errorOf(change(clicked, declick(192)), hiss)).toBeGreaterThan(15);
  });

  it('are repaired in real time, though a sample rate conversion makes them ring', () => {
    const hiss = pinkNoise(2 * length, 5).map((noise) => 0.02 * noise);
    const clicked = withClicks(hiss, (i) => 0.3 * Math.cos(i * i) * 0.8 ** i, 15);
    const [sound, ringing] = [hiss, clicked].map((x) => dsp.resample(x, 48000, 44100).slice(0, length));
    expect(errorOf(ringing, sound) - errorOf(playThroughRemover(ringing), sound)).toBeGreaterThan(20);
  });

  it('are repaired in loud music after silence', () => {
    // A bright, steady sound: a gap that is wider than its click would lose much of it.
    const loud = pinkNoise(length, 4).map((noise, i) => {
      if (i < 10_000) return 1e-4 * noise;
      const partials = [220, 447, 1310, 3300, 7100, 11_900];
      return partials.reduce((sum, hertz, n) => {
        return sum + (0.15 / (1 + n / 4)) * Math.sin((2 * Math.PI * hertz * i) / rate);
      }, 0.004 * noise);
    });
    const crackle = withClicks(loud, (i) => 0.02 * 0.75 ** i * Math.cos(i), 5);
    for (const repaired of [change(crackle, declick(32)), playThroughRemover(crackle)]) {
      expect(errorOf(crackle, loud) - errorOf(repaired, loud)).toBeGreaterThan(6);
    }
  });

  it('are distinguished from music', () => {
    const saw = music.map((_, i) => 0.3 * (((2 * i * 220.3) / rate) % 2) - 0.3);
    const drums = pinkNoise(length, 8).map((noise, i) => {
      const time = i % 20_000;
      return (
        0.02 * noise + Math.exp(-time / 1500) * (noise * Math.exp(-time / 300) + 0.6 * Math.sin(time * 0.01))
      );
    });
    // Each stroke has a sharp onset, with tones that were not audible before.
    const strokes = music.map((_, i) => {
      const time = i % 12_000;
      const tone = (hertz: number) => Math.sin((2 * Math.PI * hertz * time) / rate + 1);
      return Math.exp(-time / 4000) * 0.2 * (tone(180 + i / 600) + tone(431) + 0.5 * tone(1730));
    });
    // A third of a millisecond of noise, followed by tones that continue from the previous stroke.
    const taps = pinkNoise(length, 9).map((noise, i) => {
      const time = i % 12_000;
      const tone = (hertz: number) => Math.sin((2 * Math.PI * hertz * time) / rate);
      if (time < 14) return i % 2 ? 2 * noise : -2 * noise;
      return 0.001 * noise + 0.2 * Math.exp(-time / 18_000) * (tone(180) + 0.5 * tone(362));
    });
    // Low brass: each pulse is followed by a softer one.
    const brass = pinkNoise(length, 10).map((noise, i) => {
      const pulse = (place: number) => Math.exp(-((((i + 170) % 370) - place) ** 2) / 36);
      return 1e-4 * noise + 0.7 * pulse(0) + 0.7 * pulse(370) - 0.3 * pulse(120);
    });
    // Silence within a sound, as where a part was muted.
    const muted = music.map((sample, i) => (i % 9000 < 3000 ? 0 : sample));
    for (const sound of [music, saw, drums, strokes, taps, brass, muted]) {
      // For a maximum length above that of its noise, a tap would count as a pop: the tones after it continue those
      // before.
      const longest = sound === taps ? 32 : 200;
      expect(errorOf(change(sound, declick(longest)), sound)).toBe(errorOf(sound, sound));
      expect(errorOf(playThroughRemover(sound), sound)).toBe(errorOf(sound, sound));
    }
  });

  it('are distinguished from repeated parts of the waveform', () => {
    // A drifting waveform whose period is too long for a pitch.
    const bass = pinkNoise(length, 11).map((noise, i) => {
      const time = (i + i ** 2 / 4e6) % 733;
      const tick = 0.15 * Math.exp(-((time - 300) ** 2) / 8);
      return 2e-4 * noise + 0.2 * Math.exp(-time / 200) * Math.sin(time / 40) + tick;
    });
    expect(errorOf(change(bass, declick(32)), bass)).toBe(errorOf(bass, bass));
    const clicked = bass.slice();
    clicked.fill(0.4, 50_300, 50_303);
    expect(errorOf(clicked, bass) - errorOf(change(clicked, declick(32)), bass)).toBeGreaterThan(20);
  });

  it('stay if they are too long to repair, and never become louder', () => {
    const partials = [220, 277, 330, 659, 880].map((hertz) => sine(hertz, -18, length));
    const chord = partials[0].map((_, i) => partials.reduce((sum, partial) => sum + partial[i], 0));
    const popped = chord.slice();
    for (let i = 0; i < 94; i++) popped[50_000 + i] += 0.3 * Math.sin((2 * Math.PI * 5000 * i) / rate);
    const repaired = change(popped, (ptr, count) => x.rs_declick(ptr, count, 6.5, 7.8, 16, 0.3, 2));
    const maxError = (samples: Float32Array) => Math.max(...samples.map((v, i) => Math.abs(v - chord[i])));
    expect(maxError(repaired.subarray(0, 60_000))).toBeLessThanOrEqual(maxError(popped.subarray(0, 60_000)));
    // With the widest margins, the repaired range is much longer than the pop.
    const wide = change(popped, (ptr, count) => x.rs_declick(ptr, count, 6.5, 7.8, 1000, 3, 1));
    expect(errorOf(wide, chord)).toBeLessThan(errorOf(popped, chord) - 6);

    // Short bursts of noise. Their loudest samples alone are no longer than a click.
    const puff = (i: number) => (((i * 7919 * (i + 3)) % 1000) / 500 - 1) * Math.sin((Math.PI * i) / 40) ** 2;
    const places = Array.from({ length: 30 }, (_, n) => 5000 + 3001 * n);
    const puffed = chord.slice();
    for (const [n, at] of places.entries()) {
      for (let i = 0; i < 40; i++) puffed[at + i] += 0.05 * (1 + (n % 8)) * puff(i);
    }
    const left = change(puffed, (ptr, count) => x.rs_declick(ptr, count, 6.5, 7.8, 8, 0.3, 2));
    const off = (samples: Float32Array, at: number) =>
      peakOf(samples.subarray(at - 50, at + 90).map((sample, i) => sample - chord[at - 50 + i]));
    expect(places.filter((at) => off(left, at) > 1.1 * off(puffed, at)).length).toBeLessThan(4);
  });

  it('are reported with their margins and strength', () => {
    const clicked = music.slice();
    const clicks = [
      { at: 10_000, width: 1, size: 0.5 },
      { at: 30_000, width: 12, size: 0.5 },
      { at: 50_000, width: 1, size: 0.05 },
    ];
    for (const { at, width, size } of clicks) {
      for (let i = 0; i < width; i++) clicked[at + i] += i % 2 ? size : -size;
    }
    const out = dsp.floats(6);
    let found = 0;
    change(clicked, (ptr, count) => {
      found = x.rs_click_detect(ptr, count, 8, 8, 32, 0.5, out.ptr, 2);
    });
    const [start, run, strength, nextStart, nextRun] = out.view();
    out.free();
    expect(found).toBe(3);
    expect([start, run, nextStart, nextRun]).toEqual([10_000 - 1, 1 + 1 + 2, 30_000 - 7, 12 + 12 + 2]);
    expect(strength).toBeGreaterThan(100);
  });
});

describe('a gap', () => {
  const fill = (sound: Float32Array, start: number, count: number, repair = x.rs_fill_gap) => {
    const gap = sound.slice().fill(0.9, start, start + count);
    return change(gap, (ptr, n) => expect(repair(ptr, n, start, count)).not.toBe(0));
  };

  it.each([20, 200, 1000, 4096])(
    'of %i samples is filled with continuing tones, or noise at the same level',
    (count) => {
      const tone = sine(440, -12, length);
      const filled = fill(tone, 40_000, count);
      expect(
        errorOf(filled.subarray(40_000, 40_000 + count), tone.subarray(40_000, 40_000 + count)),
      ).toBeLessThan(-25);
      expect(filled.subarray(40_000 + count)).toEqual(tone.subarray(40_000 + count));

      const noise = pinkNoise(length);
      const level = rmsOf(fill(noise, 40_000, count).subarray(40_000, 40_000 + count)) / rmsOf(noise);
      expect(Math.abs(20 * Math.log10(level))).toBeLessThan(8);
    },
  );

  it('is healed with continuing chords, or noise at the same level', () => {
    const count = 480;
    const heal = (sound: Float32Array) =>
      fill(sound, 40_000, count, x.rs_heal_gap).subarray(40_000, 40_000 + count);
    const partials = [220, 277, 330, 659, 880].map((hertz) => sine(hertz, -20, length));
    const chord = partials[0].map((_, i) => partials.reduce((sum, partial) => sum + partial[i], 0));
    expect(errorOf(heal(chord), chord.subarray(40_000))).toBeLessThan(-35);
    const noise = pinkNoise(length);
    expect(Math.abs(20 * Math.log10(rmsOf(heal(noise)) / rmsOf(noise)))).toBeLessThan(5);
    const alone = new Float32Array(length).fill(0.9, 40_000, 40_000 + count);
    expect(rmsOf(heal(alone))).toBe(0);
  });

  it('stays silent between silence, even if there is a short sound further away', () => {
    const sound = new Float32Array(length);
    sound.set(sine(1000, -6, 900), 38_000);
    for (const count of [4000, 9000]) expect(fill(sound, 40_000, count, x.rs_heal_gap)).toEqual(sound);
  });

  it('keeps the level of band-limited music, as after a conversion from 44.1 kHz', () => {
    const count = 480;
    const partials = [220, 277, 330, 441, 659, 880, 1320, 2640, 5280].map((hertz) =>
      sine(hertz, -20, length, 44100),
    );
    const bright = pinkNoise(length, 12).map((noise, i) => {
      return partials.reduce((sum, partial) => sum + partial[i], 0.3 * noise);
    });
    const sound = dsp.resample(bright, 44100, rate);
    for (let start = 10_000; start < 90_000; start += 10_000) {
      const healed = fill(sound, start, count, x.rs_heal_gap);
      const level = (samples: Float32Array) => rmsOf(samples.subarray(start, start + count));
      expect(Math.abs(20 * Math.log10(level(healed) / level(sound)))).toBeLessThan(6);
    }
  });

  it('gets no prominent peak in a clipped phone call', () => {
    const count = 4000;
    let phase = 0;
    const call = pinkNoise(length).map((noise, i) => {
      phase += (2 * Math.PI * 230 * (1 + 0.05 * Math.sin((2 * Math.PI * 5 * i) / 8000))) / 8000;
      const voice = Array.from({ length: 14 }, (_, n) => Math.sin((n + 1) * phase) / (n + 1));
      const syllable = Math.sin((2 * Math.PI * 2 * i) / 8000) ** 2;
      const loud = voice.reduce((sum, partial) => sum + partial) * syllable + 0.01 * noise;
      return Math.max(-0.6, Math.min(0.6, loud));
    });
    for (let start = 6000; start < 40_000; start += 2111) {
      const healed = fill(call, start, count, x.rs_heal_gap);
      expect(peakOf(healed.subarray(start, start + count))).toBeLessThan(2.01 * 0.6);
    }
  });

  it('gets no hiss above a chord', () => {
    const count = 12_000;
    const hiss = pinkNoise(length);
    const partials = [220, 277, 330, 659].map((hertz) => sine(hertz, -20, length));
    const chord = hiss.map((noise, i) => partials.reduce((sum, partial) => sum + partial[i], 1e-4 * noise));
    const healed = fill(chord, 40_000, count, x.rs_heal_gap);
    const hissAt = (start: number) => {
      let rest = healed.subarray(start, start + count);
      for (let i = 0; i < 6; i++) rest = rest.subarray(1).map((sample, k) => sample - rest[k]);
      return 20 * Math.log10(rmsOf(rest));
    };
    expect(Math.abs(hissAt(40_000) - hissAt(20_000))).toBeLessThan(6);
  });

  it('is not filled without enough sound around it', () => {
    change(music.subarray(0, 50), (ptr, n) => {
      expect(x.rs_fill_gap(ptr, n, 0, 50)).toBe(0);
      expect(x.rs_fill_gap(ptr, n, 40, 20)).toBe(0);
    });
  });
});

it.each([
  { name: 'a curve', method: 0, gained: { tone: 35, music: 2, chord: 10, kick: 20 } },
  { name: 'a predictor', method: 1, gained: { tone: 40, music: 3, chord: 35, kick: 17 } },
])('clipped peaks are restored by $name', ({ method, gained }) => {
  const loud = (sound: Float32Array) => {
    const peak = sound.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
    return sound.map((sample) => sample / peak);
  };
  // At the clipping level, the high partials make the waveform steep, and its peaks narrow.
  const partials = [196, 294, 392, 588, 784, 1200, 2500].map((hertz, i) => sine(hertz, -2 * i, length));
  const chord = partials[0].map((_, i) => partials.reduce((sum, partial) => sum + partial[i], 0));
  // Each stroke is far louder than most of the sound that a predictor learns from, and clipped for longer than its
  // order.
  const kick = pinkNoise(length, 5).map((noise, i) => {
    const time = i % 12_000;
    return 0.002 * noise + Math.exp(-time / 1500) * Math.sin(250 * Math.log1p(time / 25_000));
  });
  const sounds = { tone: sine(440, 0, length), music: loud(music), chord: loud(chord), kick: loud(kick) };
  for (const [name, sound] of Object.entries(sounds)) {
    const clipped = sound.map((sample) => Math.max(-0.7, Math.min(0.7, sample)));
    const rebuilt = change(clipped, (ptr, n) => x.rs_declip(ptr, n, 0.6999, 3, method));
    const gain = errorOf(clipped, sound) - errorOf(rebuilt, sound);
    expect(gain, name).toBeGreaterThan(gained[name as keyof typeof gained]);
    expect(rebuilt.every((sample, i) => Math.abs(clipped[i]) >= 0.6999 || sample === clipped[i])).toBe(true);
  }
});

it('steep clipped peaks are not restored far too high', () => {
  const clipped = sine(200, 20, length).map((sample) => Math.max(-0.4, Math.min(0.4, sample)));
  const rebuilt = change(clipped, (ptr, n) => x.rs_declip(ptr, n, 0.3999, 3, 0));
  expect(peakOf(rebuilt)).toBeGreaterThan(0.7);
  expect(peakOf(rebuilt)).toBeLessThan(0.82);
});

describe('a healed region of the spectrum', () => {
  const size = 2048;
  const hop = size / 4;
  const bins = size / 2 + 1;

  /** Heals the cells of a mask whose edges are as soft as those of a selection. */
  const heal = (sound: Float32Array, isInside: (column: number, bin: number) => boolean) => {
    const columns = Math.floor((sound.length - size) / hop) + 1;
    const weights = new Float32Array(columns * bins);
    for (let column = 0; column < columns; column++) {
      for (let bin = 0; bin < bins; bin++) {
        const near = [-2, -1, 0, 1, 2].map((side) => (isInside(column + side, bin) ? 3 - Math.abs(side) : 0));
        weights[column * bins + bin] = Math.max(...near) / 3;
      }
    }
    const mask = dsp.copyIn(weights);
    const out = dsp.floats(sound.length);
    change(sound, (ptr, n) => x.spec_heal(ptr, n, out.ptr, mask.ptr, columns, size, hop, size / 2));
    const healed = sound.map((sample, i) => sample + out.view()[i]);
    mask.free();
    out.free();
    return healed;
  };

  it('loses a click, while a tone continues', () => {
    const tone = sine(440, -12, 20_000);
    const clicked = tone.slice();
    for (let i = 0; i < 20; i++) clicked[10_150 + i] = i % 2 ? 0.9 : -0.9;
    const healed = heal(clicked, (column) => column === 18);
    expect(errorOf(healed, tone)).toBeLessThan(-60);
    expect(healed.subarray(0, 7000)).toEqual(tone.subarray(0, 7000));
  });

  it('keeps the level around it, also if it contains only a part of the click', () => {
    const noise = pinkNoise(20_000);
    const clicked = noise.slice();
    for (let i = 0; i < 20; i++) clicked[10_150 + i] = i % 2 ? 0.9 : -0.9;
    const healed = heal(clicked, (column, bin) => column === 18 && bin < 800);
    // The part of the click that the mask doesn't contain lies between the two ranges.
    for (const [start, end] of [
      [8000, 9900],
      [10_400, 12_000],
    ]) {
      const level = rmsOf(healed.subarray(start, end)) / rmsOf(noise.subarray(start, end));
      expect(Math.abs(20 * Math.log10(level))).toBeLessThan(1);
    }
    const alone = new Float32Array(20_000).fill(0.9, 10_150, 10_170);
    expect(rmsOf(heal(alone, (column) => column === 18))).toBeLessThan(1e-4);
  });

  it('loses a beep, and gets the level above and below it', () => {
    const noise = pinkNoise(length);
    const beep = sine(1500, -15, length).map((sample, i) => (i > 30_000 && i < 70_000 ? sample : 0));
    const healed = heal(
      noise.map((sample, i) => sample + beep[i]),
      (column, bin) => column > 55 && column < 137 && bin > 56 && bin < 72,
    );
    const during = (samples: Float32Array, hertz: number) => {
      const near = [-60, -40, -20, 0, 20, 40, 60].map((step) =>
        levelAt(samples.subarray(32_000, 68_000), hertz + step),
      );
      return 10 * Math.log10(near.reduce((sum, level) => sum + 10 ** (level / 10), 0) / near.length);
    };
    expect(Math.abs(during(healed, 1500) - during(noise, 1500))).toBeLessThan(6);
    expect(during(healed, 1000)).toBeCloseTo(during(noise, 1000), 1);
  });
});
