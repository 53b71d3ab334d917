import { readCssVar } from '../../core/ui/colors';
import { type FrequencyScale, frequencyTicks } from '../../core/ui/plot/frequency-scale';
import { drawPlotLine } from '../../core/ui/plot/plot';
import { clipToArea, drawPlotFrame, type PlotArea } from '../plot-frame';

export const analysisTopDb = 0;
export const analysisFloorDb = -120;

const minLabelDistance = 12;

/** The levels of a spectrum in dB. Bin k is at k * rate / fft Hz. */
export interface Trace {
  readonly levels: Float32Array;
  readonly rate: number;
  readonly fft: number;
}

export interface TraceStyle {
  readonly color: string;
  readonly display: string;
  readonly dash?: readonly number[];
  /** The opacity of bars, which cover each other. */
  readonly opacity?: number;
}

/** Draws spectra in an area of a canvas. */
export class SpectrumPicture {
  readonly #context: CanvasRenderingContext2D;
  readonly #area: PlotArea;
  readonly #scale: FrequencyScale;

  constructor(context: CanvasRenderingContext2D, area: PlotArea, scale: FrequencyScale) {
    this.#context = context;
    this.#area = area;
    this.#scale = scale;
  }

  drawFrame(): void {
    const { left, right } = this.#area;
    const verticalLines = frequencyTicks(this.#scale, right - left, 40).map(({ y, label }) => ({
      at: right - y,
      label,
    }));
    // The smallest step whose labels don't overlap. Only every other line has one.
    const step = [10, 20, 30].find((each) => this.#yOf(-2 * each) - this.#yOf(0) >= minLabelDistance) ?? 60;
    const levels = Array.from({ length: Math.floor(-analysisFloorDb / step) + 1 }, (_, i) => {
      const strong = i % 2 === 0;
      return { at: this.#yOf(-step * i), strong, label: strong ? String(-step * i) : undefined };
    });
    drawPlotFrame(this.#context, this.#area, verticalLines, levels, 'dB');
  }

  drawTrace(trace: Trace, style: TraceStyle): void {
    clipToArea(this.#context, this.#area, () => {
      if (style.display === 'bars') this.#drawBars(trace, style);
      else this.#drawLine(trace, style);
    });
  }

  drawCursor(x: number): void {
    clipToArea(this.#context, this.#area, () => {
      this.#context.fillStyle = readCssVar('--text-strong');
      this.#context.fillRect(Math.round(x), this.#area.top, 1, this.#area.bottom - this.#area.top);
    });
  }

  /** Draws a point for each pixel: the highest level of its bins or, where bins are wider, an interpolated one. */
  #drawLine({ levels, rate, fft }: Trace, { color, dash, display }: TraceStyle): void {
    const { left, right, bottom } = this.#area;
    const columns = Math.max(1, Math.round(right - left));
    const binAt = (column: number) => (this.#scale.toHz(column / columns) * fft) / rate;
    const points: [x: number, y: number][] = [];
    let from = binAt(0);
    for (let column = 0; column <= columns; column++) {
      const to = binAt(column + 1);
      const level =
        to - from < 1
          ? levelBetween(levels, (from + to) / 2)
          : highestLevel(levels, Math.floor(from), Math.ceil(to));
      points.push([left + column, this.#yOf(level)]);
      from = to;
    }
    if (display === 'area') {
      const context = this.#context;
      context.beginPath();
      context.moveTo(left, bottom);
      for (const [x, y] of points) context.lineTo(x, y);
      context.lineTo(right, bottom);
      context.globalAlpha = 0.25;
      context.fillStyle = color;
      context.fill();
      context.globalAlpha = 1;
    }
    drawPlotLine(this.#context, points, { color, width: dash ? 1 : 1.5, dash });
  }

  #drawBars({ levels, rate, fft }: Trace, { color, opacity = 0.85 }: TraceStyle): void {
    const { left, right, bottom } = this.#area;
    const context = this.#context;
    const count = Math.max(8, Math.min(160, Math.floor((right - left) / 7)));
    const width = (right - left) / count;
    const binAt = (bar: number) => (this.#scale.toHz(bar / count) * fft) / rate;
    context.globalAlpha = opacity;
    context.fillStyle = color;
    for (let bar = 0; bar < count; bar++) {
      const first = Math.floor(binAt(bar));
      const y = this.#yOf(highestLevel(levels, first, Math.max(first, Math.ceil(binAt(bar + 1)))));
      context.fillRect(left + bar * width + 0.5, y, Math.max(1, width - 1.5), bottom - y);
    }
    context.globalAlpha = 1;
  }

  #yOf(level: number): number {
    const { top, bottom } = this.#area;
    const share = (analysisTopDb - level) / (analysisTopDb - analysisFloorDb);
    return top + Math.min(1, Math.max(0, share)) * (bottom - top);
  }
}

/** The highest level from the bin `first` to `last`, inclusive. */
function highestLevel(levels: Float32Array, first: number, last: number): number {
  let highest = Number.NEGATIVE_INFINITY;
  for (let bin = Math.max(0, first); bin <= Math.min(levels.length - 1, last); bin++) {
    if (levels[bin] > highest) highest = levels[bin];
  }
  return highest;
}

function levelBetween(levels: Float32Array, bin: number): number {
  const last = levels.length - 1;
  const below = Math.min(last, Math.floor(bin));
  const low = Math.max(analysisFloorDb - 10, levels[below]);
  const high = Math.max(analysisFloorDb - 10, levels[Math.min(last, below + 1)]);
  return low + (high - low) * (Math.min(last, bin) - below);
}
