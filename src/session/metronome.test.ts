import { expect, test } from 'vitest';
import { clickSound, metronomeBar, noiseSource } from './metronome';
import { metronomeSounds } from './metronome-sounds';

test('keeps the samples of the beep and the noise', () => {
  const [accent, other] = [true, false].map((accented) => clickSound('beep', 48000, accented));
  expect(accent).toHaveLength(1440);
  expect(accent[7]).toBeCloseTo(0.48757, 5);
  expect(other[9]).toBeCloseTo(0.31012, 5);
  const noise = noiseSource(11);
  const drawn = [noise(), noise(), noise()].map((value) => value.toFixed(6));
  expect(drawn).toEqual(['-0.998615', '-0.655923', '-0.857694']);
});

test('plays a click on each beat and an accent on the first one with every sound', () => {
  for (const { id } of metronomeSounds) {
    const [bar] = metronomeBar({ sampleRate: 48000, sound: id });
    expect(bar.length).toBe(96000);
    const peaks = [0, 1, 2, 3].map((beat) =>
      Math.max(...bar.toArray(beat * 24000, beat * 24000 + 12000).map(Math.abs)),
    );
    expect(peaks[0]).toBeGreaterThan(peaks[1]);
    expect(peaks[1]).toBeGreaterThan(0.1);
    expect(peaks.slice(2)).toEqual([peaks[1], peaks[1]]);
  }
});
