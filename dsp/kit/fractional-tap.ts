import { DelayLine, tapHalfWidth } from './delay-line';
import { sumLanes } from './floats';
import { allocate } from './memory';

const offsets0 = f32x4(8, 7, 6, 5);
const offsets1 = f32x4(4, 3, 2, 1);
const offsets2 = f32x4(0, -1, -2, -3);
const offsets3 = f32x4(-4, -5, -6, -7);
const one = f32x4.splat(1);
const zero = f32x4.splat(0);
const signs = f32x4(1, -1, 1, -1);

/**
 * Reads a delay line at a fractional delay, which may change with every sample. Interpolates by a windowed sinc with 16
 * taps, whose error stays below -60 dB up to 15 kHz at 48 kHz. Short delays and lower demands get fewer taps.
 */
export class FractionalTap {
  private weights: usize = allocate(64);
  private scale: f32 = 1;
  private oldest: i32 = 0;

  /** `halfWidth` is the number of taps on each side, at most 8. The shortest delay is 1. */
  setDelay(delay: f32, halfWidth: i32 = tapHalfWidth): void {
    delay = max<f32>(1, delay);
    const whole = <i32>delay;
    // Avoids a division by 0 for whole delays. The difference is inaudible.
    const fraction = f32x4.splat(max<f32>(delay - <f32>whole, 1e-7));
    const windowScale = f32x4.splat(1 / <f32>min(halfWidth, whole));
    const weights0 = windowedSinc(f32x4.sub(offsets0, fraction), windowScale);
    const weights1 = windowedSinc(f32x4.sub(offsets1, fraction), windowScale);
    const weights2 = windowedSinc(f32x4.sub(offsets2, fraction), windowScale);
    const weights3 = windowedSinc(f32x4.sub(offsets3, fraction), windowScale);
    v128.store(this.weights, weights0);
    v128.store(this.weights, weights1, 16);
    v128.store(this.weights, weights2, 32);
    v128.store(this.weights, weights3, 48);
    this.scale = 1 / sumLanes(f32x4.add(f32x4.add(weights0, weights1), f32x4.add(weights2, weights3)));
    this.oldest = whole + tapHalfWidth;
  }

  read(line: DelayLine): f32 {
    const row = line.row(this.oldest);
    const weights = this.weights;
    const older = f32x4.add(
      f32x4.mul(v128.load(row), v128.load(weights)),
      f32x4.mul(v128.load(row, 16), v128.load(weights, 16)),
    );
    const newer = f32x4.add(
      f32x4.mul(v128.load(row, 32), v128.load(weights, 32)),
      f32x4.mul(v128.load(row, 48), v128.load(weights, 48)),
    );
    return sumLanes(f32x4.add(older, newer)) * this.scale;
  }
}

/** The weights of a windowed sinc: 1 / distance with alternating signs, times the window. */
function windowedSinc(distances: v128, windowScale: v128): v128 {
  const position = f32x4.mul(distances, windowScale);
  const window = f32x4.max(zero, f32x4.sub(one, f32x4.mul(position, position)));
  const cube = f32x4.mul(f32x4.mul(window, window), window);
  return f32x4.div(f32x4.mul(cube, signs), distances);
}
