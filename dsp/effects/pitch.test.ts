import { describe, expect, it } from 'vitest';
import { automaticPitchCorrection } from '../../src/effects/catalogue/automatic-pitch-correction';
import { pitchShifter } from '../../src/effects/catalogue/pitch-shifter';
import { applyEffect, clickAt, dsp, levelAt, makeEffect, process, sine } from './test-effect';

const rate = 48000;

/** A tone with overtones whose pitch wavers by so many cents, five times a second. */
function voice(pitch: number, cents = 0): Float32Array {
  let phase = 0;
  return Float32Array.from({ length: 2 * rate }, (_, i) => {
    phase += (2 * Math.PI * pitch * 2 ** ((cents / 1200) * Math.sin((i * 10 * Math.PI) / rate))) / rate;
    return [1, 2, 3, 4, 5].reduce((sum, partial) => sum + (0.1 / partial) * Math.sin(partial * phase), 0);
  });
}

/** The lowest and the highest pitch in the second half of a sound. */
function pitchRange(sound: Float32Array): { lowest: number; highest: number } {
  const frames = 40;
  const samples = dsp.copyIn(sound.subarray(rate));
  const out = dsp.floats(frames);
  dsp.x.pitch_track(samples.ptr, samples.n, rate, 2048, 1024, frames, 60, 2000, 0.15, out.ptr);
  const pitches = Array.from(out.view());
  samples.free();
  out.free();
  return { lowest: Math.min(...pitches), highest: Math.max(...pitches) };
}

const cents = (pitch: number, of: number) => 1200 * Math.log2(pitch / of);

describe('Pitch Shifter', () => {
  it.each([
    { name: 'up a fifth', values: { semitones: 7 }, clean: -55 },
    { name: 'down an octave', values: { semitones: -12, precision: 2 }, clean: -55 },
    { name: 'by 12 cents', values: { cents: 12 }, clean: -55 },
    { name: 'by splices', values: { semitones: 5, autoSplice: false }, clean: -70 },
    { name: 'down by splices', values: { semitones: -5, autoSplice: false }, clean: -70 },
    { name: 'by splices when it is low', tone: 110, values: { semitones: 7, autoSplice: false }, clean: -70 },
  ])('shifts a tone $name', ({ tone = 997, values, clean }) => {
    const shift = (values.semitones ?? 0) + (values.cents ?? 0) / 100;
    const pitch = tone * 2 ** (shift / 12);
    const sound = sine(tone, -6, rate);
    // The other channel is inverted.
    const [result] = applyEffect(pitchShifter, values, [sound, sound.map((sample) => -sample)]);
    const middle = result.subarray(8000, 40_768);
    expect(levelAt(middle, pitch)).toBeCloseTo(-6, 0);
    for (const other of [pitch / 2, pitch - 100, pitch + 100, 2 * pitch]) {
      expect(levelAt(middle, other)).toBeLessThan(clean);
    }
  });

  it('resolves the tones of a chord', () => {
    const notes = [130.81, 164.81, 196];
    const chord = notes
      .map((pitch) => sine(pitch, -15, 2 * rate))
      .reduce((sum, tone) => sum.map((sample, i) => sample + tone[i]));
    const [result] = applyEffect(pitchShifter, { semitones: 4 }, [chord]);
    const analyzer = dsp.analyzer(65536, 3);
    const levels = analyzer.frame(result.subarray(rate / 2));
    analyzer.free();
    let tones = 0;
    let beside = 0;
    levels.forEach((level, bin) => {
      const frequency = (bin * rate) / 65536;
      const isTone = notes.some((pitch) => Math.abs(frequency - pitch * 2 ** (4 / 12)) < 5);
      if (isTone) tones += 10 ** (level / 10);
      else beside += 10 ** (level / 10);
    });
    expect(10 * Math.log10(beside / tones)).toBeLessThan(-10);
  });

  it('preserves the time of a click', () => {
    for (const semitones of [-5, 4, 12]) {
      const [result] = applyEffect(pitchShifter, { semitones }, [clickAt(20_000, rate)]);
      const energy = (from: number, to: number) =>
        result.subarray(from, to).reduce((sum, sample) => sum + sample * sample, 0);
      expect(energy(19_700, 20_300)).toBeGreaterThan(0.8 * energy(0, rate));
    }
  });
});

describe('Automatic Pitch Correction', () => {
  it.each([
    { name: 'to the next semitone', values: {}, pitch: 450, expected: 440 },
    { name: 'to a note of the scale', values: { scale: 0, key: 0 }, pitch: 278, expected: 293.66 },
    { name: 'to another tuning', values: { calibration: 430 }, pitch: 216, expected: 215 },
    { name: 'of a low voice', values: {}, pitch: 84, expected: 82.41 },
  ])('corrects a note $name', ({ values, pitch, expected }) => {
    const [result] = applyEffect(automaticPitchCorrection, { attack: 10, ...values }, [voice(pitch)]);
    const { lowest, highest } = pitchRange(result);
    expect(Math.abs(cents(lowest, expected))).toBeLessThan(4);
    expect(Math.abs(cents(highest, expected))).toBeLessThan(4);
  });

  it('preserves vibrato with a slow attack, and removes it with a fast one', () => {
    const wavering = voice(222, 35);
    const left = (attack: number) => {
      const [result] = applyEffect(automaticPitchCorrection, { attack }, [wavering]);
      const { lowest, highest } = pitchRange(result);
      expect(Math.abs(cents(lowest, 220) + cents(highest, 220))).toBeLessThan(12);
      return cents(highest, lowest);
    };
    expect(left(3)).toBeGreaterThan(50);
    expect(left(10)).toBeLessThan(25);
  });

  it('detects the pitch of the reference channel, and reports it', () => {
    const effect = makeEffect(121, [2, 0, 10, 50, 1, 1, 440]);
    process(effect, [sine(300, -12, rate), voice(450).subarray(0, rate)]);
    const out = dsp.floats(64);
    expect(dsp.x.fx_readout(effect, out.ptr, 64)).toBe(3);
    const [correction, pitch, note] = out.view();
    expect(correction).toBeCloseTo(cents(440, 450), 0);
    expect(pitch).toBeCloseTo(450, 0);
    expect(note).toBe(69);
    out.free();
    dsp.x.fx_free(effect);
  });
});
