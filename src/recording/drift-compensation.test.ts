import { describe, expect, test } from 'vitest';
import { DriftCompensation } from './drift-compensation';

const rate = 48_000;
const frames = 2048;
/** The latency of the input and its jitter, in seconds. */
const latency = 0.05;
const jitter = 0.004;

interface Clocks {
  /** The difference of the clocks, in parts per million. */
  drift?: number;
  /** The delay of the input at a time, in seconds. */
  delay?: (time: number) => number;
}

/** Records for some minutes. Returns the largest error from a second on, in ms, and the gaps. */
function record(minutes: number, { drift = 0, delay = () => 0 }: Clocks) {
  const compensation = new DriftCompensation(rate);
  const errors: number[] = [];
  const gaps: number[] = [];
  let pending: number[] = [];
  let length = 0;
  let state = 1;
  const random = () => {
    state = (state * 48_271) % 0x7fffffff;
    return state / 0x7fffffff - 0.5;
  };
  for (let time = 0; time < 60 * minutes; time += frames / rate) {
    const captured = time * (1 + drift / 1e6) + delay(time);
    pending.push(captured);
    // A thread that hangs receives all blocks at its end.
    const late = time > 20 && time < 20.8 ? 20.8 - time : 0;
    const gap = compensation.add(frames, captured + latency + late + 2 * jitter * random());
    if (gap === null) continue;
    if (gap !== 0) gaps.push(gap);
    length += gap;
    for (const at of pending) {
      errors.push(1000 * Math.abs(at - length));
      length += frames / compensation.rate;
    }
    pending = [];
  }
  const worst = (from: number) => Math.max(...errors.slice((from * rate) / frames));
  return { worst, gaps, compensation };
}

describe('the drift compensation', () => {
  test.each([-1000, -150, 20, 150])('keeps a take in sync with a clock that differs by %d ppm', (drift) => {
    const { worst, gaps, compensation } = record(20, { drift });
    expect(worst(0)).toBeLessThan(4 + Math.abs(drift) / 60);
    expect(worst(300)).toBeLessThan(2 + Math.abs(drift) / 200);
    expect(1e6 * (rate / compensation.rate - 1)).toBeCloseTo(drift, -2);
    expect(gaps).toEqual([]);
  });

  test('does not resample input on the same clock, nor short takes', () => {
    expect(record(10, {}).compensation.rate).toBe(rate);
    expect(record(0.15, { drift: 1000 }).compensation.rate).toBe(rate);
  });

  test('catches up slowly after a dropout of the output', () => {
    const { worst, gaps } = record(5, { delay: (time) => (time > 60 ? -0.03 : 0) });
    expect([worst(240) < 1, gaps]).toEqual([true, []]);
  });

  test.each([1.5, -1.5])('reports a gap of %d s where it is', (gap) => {
    const { worst, gaps } = record(3, { delay: (time) => (time > 60 ? gap : 0) });
    expect(gaps).toEqual([expect.closeTo(gap, 2)]);
    expect(worst(0)).toBeLessThan(5);
  });
});
