import { columnPeaks, type PeakBudget } from '../audio/peaks';
import type { SampleChannel } from '../audio/samples';

/**
 * One channel's waveform, or a part of it, and where it goes. Places are in device pixels; they may lie outside the
 * canvas, which costs nothing.
 */
export interface WaveStrip {
  channel: SampleChannel;
  /** The frame at the left edge. */
  start: number;
  framesPerPixel: number;
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** Vertical zoom: a sample of 1 / amp reaches the strip's edge. */
  amp: number;
  color: string;
  /** 0 to 1, for waveforms that lie over one another. */
  opacity?: number;
}

/**
 * Draws waveforms on a canvas: solid columns from the lowest to the highest sample, or the line through
 * the samples once each has a pixel of its own. It knows nothing of documents.
 */
export interface WaveRenderer {
  /** Layout pixels, and device pixels per layout pixel. */
  resize(width: number, height: number, dpr: number): void;
  clear(): void;
  draw(strip: WaveStrip, budget?: PeakBudget): void;
  /** Gives back what it holds of the GPU, at once. */
  dispose(): void;
}

/** What of the strip lies on a canvas, from one whole pixel to another. */
export function trimStrip(strip: WaveStrip, canvasWidth: number): WaveStrip {
  const left = Math.max(0, Math.round(strip.left));
  const right = Math.min(canvasWidth, Math.round(strip.right));
  return { ...strip, left, right, start: strip.start + (left - strip.left) * strip.framesPerPixel };
}

/**
 * Fills `pairs` with the lowest and highest sample of each pixel column. Each column reaches its right
 * neighbour, since a steep line would fall apart into dots where a column holds only a sample or two.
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
 * The samples in view, with one more before the left edge and two beyond the right one. The array is one
 * longer than their count, so that each has a next one.
 */
export function readSamples({ channel, start, framesPerPixel, left, right }: WaveStrip) {
  const first = Math.max(0, Math.floor(start) - 1);
  const end = Math.min(channel.length, Math.ceil(start + (right - left) * framesPerPixel) + 2);
  return { first, count: end - first, samples: channel.toArray(first, end + 1) };
}
