import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { drawPlotGrid, drawPlotLabel, drawPlotLine } from '../../core/ui/plot/plot';
import {
  formatLoudnessTick,
  type LoudnessReadout,
  type LoudnessValues,
  loudnessScaleRange,
} from './loudness-readout';

/** The length of the history. */
export const loudnessHistorySeconds = 60;

/** The readouts of the last minute. */
export class LoudnessHistory {
  #points: LoudnessReadout[] = [];

  get points(): readonly LoudnessReadout[] {
    return this.#points;
  }

  /** Adds a readout. A new measurement clears the history. */
  add(readout: LoudnessReadout): void {
    const last = this.#points.at(-1);
    if (last && readout.seconds < last.seconds) this.clear();
    this.#points.push(readout);
    const first = this.#points.findIndex(
      ({ seconds }) => seconds >= readout.seconds - loudnessHistorySeconds,
    );
    if (first > 0) this.#points.splice(0, first);
  }

  clear(): void {
    this.#points = [];
  }
}

/** Draws the momentary and short-term loudness over time, the latest on the right. */
export function drawLoudnessHistory(
  drawing: CanvasRenderingContext2D,
  width: number,
  height: number,
  points: readonly LoudnessReadout[],
  values: LoudnessValues,
): void {
  const [low, high] = loudnessScaleRange(values);
  const yOf = (level: number) => height - ((clamp(level, low, high) - low) / (high - low)) * height;
  const first = Math.ceil(low / 6) * 6;
  const lines = Array.from({ length: Math.floor((high - first) / 6) + 1 }, (_, i) => first + 6 * i);
  drawPlotGrid(drawing, width, height, [], lines.map(yOf));
  for (const level of lines) {
    const text = formatLoudnessTick(level, values);
    drawPlotLabel(drawing, values.units === 1 && Number(text) > 0 ? `+${text}` : text, 3, yOf(level) + 2);
  }
  const target = Math.round(yOf(values.target)) + 0.5;
  const line = [
    [0, target],
    [width, target],
  ] as const;
  drawPlotLine(drawing, line, { color: readCssVar('--accent'), width: 1, dash: [4, 3] });

  const last = points.at(-1)?.seconds ?? 0;
  const curve = (level: 'momentary' | 'shortTerm') =>
    points.map((point) => {
      const x = width - ((last - point.seconds) / loudnessHistorySeconds) * width;
      return [x, Number.isFinite(point[level]) ? yOf(point[level]) : Number.NaN] as const;
    });
  drawPlotLine(drawing, curve('momentary'), { color: readCssVar('--wave-dim'), width: 1, animated: true });
  drawPlotLine(drawing, curve('shortTerm'), { animated: true });
}
