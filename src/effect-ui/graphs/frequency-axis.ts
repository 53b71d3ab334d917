import { roundTo } from '../../core/numbers';
import { formatTickHz } from '../../core/ui/plot/frequency-scale';
import { drawPlotGrid, drawPlotLabel } from '../../core/ui/plot/plot';
import { logFrequencyScale } from './graph-scales';

/** A grid line, with an optional label. */
export interface GraphLine {
  readonly at: number;
  readonly label?: string;
}

const labelled = [100, 1000, 10_000];

/**
 * Moves the closest frequencies of a logarithmic grid to the targets. Otherwise the curve would miss the peaks of bands
 * that are narrower than the grid.
 */
export function snapFrequencies(frequencies: ArrayLike<number>, targets: Iterable<number>): Float64Array {
  const snapped = Float64Array.from(frequencies);
  const step = Math.log(frequencies[1] / frequencies[0]);
  for (const target of targets) {
    const index = Math.round(Math.log(target / frequencies[0]) / step);
    if (index >= 0 && index < snapped.length) snapped[index] = target;
  }
  return snapped;
}

/** The grid lines from a frequency up to another, in Hz. */
export function frequencyGridTicks(top = 20_000, from = 30): GraphLine[] {
  return [30, 50, 100, 200, 500, 1000, 2000, 5000, 10_000, 20_000]
    .filter((at) => at >= from && at < top)
    .map((at) => ({ at, label: labelled.includes(at) ? formatTickHz(at) : undefined }));
}

/** "440 Hz", "1.5 kHz" */
export function formatFrequencyText(frequency: number): string {
  if (frequency < 1000) return `${Math.round(frequency)} Hz`;
  return `${roundTo(frequency / 1000, frequency < 10_000 ? 2 : 1)} kHz`;
}

/** Draws grid lines for frequencies, with labels, and for levels at the given heights. */
export function drawFrequencyGrid(
  drawing: CanvasRenderingContext2D,
  width: number,
  height: number,
  frequencies: readonly GraphLine[],
  xOf: (frequency: number) => number,
  levels: readonly number[],
): void {
  const positions = frequencies.map(({ at }) => xOf(at));
  drawPlotGrid(drawing, width, height, positions, levels);
  for (const [i, { label }] of frequencies.entries()) {
    if (label) drawPlotLabel(drawing, label, positions[i] + 3, height - 14);
  }
}

/**
 * Draws grid lines for levels from `top` dB down to `bottom`, over 20 Hz to 20 kHz. Returns a function that converts a
 * level to pixels.
 */
export function drawDbFrequencyGrid(
  drawing: CanvasRenderingContext2D,
  width: number,
  height: number,
  { top = 0, bottom = -80, step = 10 } = {},
): (level: number) => number {
  const xOf = (frequency: number) => logFrequencyScale().toNormalized(frequency) * width;
  const yOf = (level: number) => ((top - level) / (top - bottom)) * height;
  const levels = Array.from({ length: Math.ceil((top - bottom) / step) - 1 }, (_, i) => top - step * (i + 1));
  const frequencies = frequencyGridTicks(20_000, 50);
  drawFrequencyGrid(drawing, width, height, frequencies, xOf, levels.map(yOf));
  levels.forEach((level, i) => {
    if (i % 2 === 1) drawPlotLabel(drawing, `${level}`, width - 4, yOf(level) + 2, 'right');
  });
  return yOf;
}
