import { expect, test } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';
import { TakeBuffer } from './take-buffer';
import { TakeInput } from './take-input';

const rate = 48_000;
const frames = 2048;
const tone = (time: number) => Math.sin(2 * Math.PI * 1000 * time);

/**
 * Records a tone of 1 kHz with a clock that is too fast by `drift`, as a fraction. The input from second 20 on is lost
 * for `gap` seconds.
 */
function record(seconds: number, { drift = 0, gap = 0, sampleRate = rate }) {
  const take = new TakeBuffer(1);
  const input = new TakeInput(take, makeDsp(), {
    channels: 1,
    inputRate: rate,
    sampleRate,
    compensatesDrift: true,
  });
  const timeOf = (frame: number) => {
    const time = frame / rate / (1 + drift);
    return time < 20 ? time : time + gap;
  };
  for (let frame = 0; timeOf(frame) < seconds; frame += frames) {
    const samples = Float32Array.from({ length: frames }, (_, i) => tone(timeOf(frame + i)));
    input.add([samples], { audible: timeOf(frame), latency: 0 });
  }
  input.end();
  input.free();
  return take.toChannels()[0].toArray();
}

/** The largest difference from a tone of constant pitch, measured by its linear prediction. */
function worstClick(samples: Float32Array, sampleRate = rate) {
  const coefficient = 2 * Math.cos((2 * Math.PI * 1000) / sampleRate);
  let worst = 0;
  for (let i = 1; i < samples.length - 3000; i++) {
    worst = Math.max(worst, Math.abs(samples[i + 1] + samples[i - 1] - coefficient * samples[i]));
  }
  return worst;
}

test.each([rate, 44_100])('follows the clock of the output without a click at %d Hz', (sampleRate) => {
  const samples = record(120, { drift: 2e-4, sampleRate });
  const blocks = Math.ceil((120 * (1 + 2e-4) * rate) / frames);
  // Without a correction, it would be 24 ms too long.
  expect(samples.length / sampleRate).toBeCloseTo((blocks * frames) / rate / (1 + 2e-4), 2);
  expect(worstClick(samples.subarray(3000), sampleRate)).toBeLessThan(1e-4);
});

test('changes no sample while the clocks agree', () => {
  const samples = record(30, {});
  expect(samples.length % frames).toBe(0);
  expect(samples.every((sample, i) => sample === Math.fround(tone(i / rate)))).toBe(true);
});

test('fills a gap in the input with silence', () => {
  const samples = record(30, { gap: 2 });
  const silent = [...samples.entries()].filter(([i, sample]) => sample === 0 && samples[i + 1] === 0);
  expect(silent.length / rate).toBeCloseTo(2, 2);
  expect(silent[0][0] / rate).toBeCloseTo(20, 1);
  expect(samples[25 * rate + 12]).toBeCloseTo(tone(25 + 12 / rate), 1);
});
