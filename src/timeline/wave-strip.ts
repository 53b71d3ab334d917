import { columnPeaks, type PeakBudget } from '../audio/peaks';
import type { SampleChannel } from '../audio/samples';

/**
 * The waveform of a channel, or of a part of it, and its position in device pixels. Parts outside of the canvas cost
 * nothing.
 */
export interface WaveStrip {
  channel: SampleChannel;
  /** The frame at the left edge, with its fraction. */
  start: number;
  framesPerPixel: number;
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** Vertical zoom: a sample of 1 / amp reaches the strip's edge. */
  amp: number;
  color: string;
  /** 0 to 1, for overlapping waveforms. */
  opacity?: number;
}

/**
 * Draws waveforms on a canvas: a column from the minimum to the maximum per pixel or, if there are more pixels than
 * samples, a line through the samples.
 */
export interface WaveRenderer {
  /** Sizes are in layout pixels; `dpr` is the number of device pixels per layout pixel. */
  resize(width: number, height: number, dpr: number): void;
  clear(): void;
  draw(strip: WaveStrip, budget?: PeakBudget): void;
  /** Releases all GPU resources at once. */
  dispose(): void;
}

/** Trims a strip to the canvas and to whole pixels. */
export function trimStrip(strip: WaveStrip, canvasWidth: number): WaveStrip {
  const left = Math.max(0, Math.round(strip.left));
  const right = Math.min(canvasWidth, Math.round(strip.right));
  return { ...strip, left, right, start: strip.start + (left - strip.left) * strip.framesPerPixel };
}

/**
 * Fills `pairs` with the minimum and maximum of each pixel column. Columns are extended to touch their right neighbour,
 * or steep lines would break up into dots where a column has only one or two samples.
 */
export function readColumns(
  { channel, start, framesPerPixel, left, right }: WaveStrip,
  pairs: Float32Array,
  budget?: PeakBudget,
): void {
  const columns = right - left;
  columnPeaks(channel, start, framesPerPixel, columns, pairs, budget);
  for (let i = 0; i < columns * 2 - 2; i += 2) {
    if (pairs[i + 2] > pairs[i + 1]) pairs[i + 1] = pairs[i + 2];
    else if (pairs[i + 3] < pairs[i]) pairs[i] = pairs[i + 3];
  }
}

/**
 * Returns the visible samples, with one more before the left edge and two after the right one. The array has one more
 * than `count`, so that each sample has a successor.
 */
export function readSamples({ channel, start, framesPerPixel, left, right }: WaveStrip) {
  const first = Math.max(0, Math.floor(start) - 1);
  const end = Math.min(channel.length, Math.ceil(start + (right - left) * framesPerPixel) + 2);
  return { first, count: end - first, samples: channel.toArray(first, end + 1) };
}
