import type { PeakBudget } from '../audio/peaks';
import { fitCanvas } from '../core/ui/crisp-canvas';
import { readColumns, readSamples, trimStrip, type WaveRenderer, type WaveStrip } from './wave-strip';

/** Draws waveforms by Canvas 2D, if there is no GPU. */
export class WaveCanvasRenderer implements WaveRenderer {
  readonly #canvas: HTMLCanvasElement;
  readonly #context: CanvasRenderingContext2D;
  #pairs = new Float32Array(0);

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
    this.#context = canvas.getContext('2d')!;
  }

  resize(width: number, height: number, dpr: number): void {
    fitCanvas(this.#canvas, width, height, dpr);
    if (this.#pairs.length < this.#canvas.width * 2) this.#pairs = new Float32Array(this.#canvas.width * 2);
  }

  clear(): void {
    this.#context.clearRect(0, 0, this.#canvas.width, this.#canvas.height);
  }

  draw(wholeStrip: WaveStrip, budget?: PeakBudget): void {
    const strip = trimStrip(wholeStrip, this.#canvas.width);
    if (strip.right <= strip.left) return;
    this.#context.globalAlpha = strip.opacity ?? 1;
    this.#context.fillStyle = strip.color;
    this.#context.strokeStyle = strip.color;
    if (strip.framesPerPixel > 1) this.#drawColumns(strip, budget);
    else this.#drawLine(strip);
  }

  dispose(): void {}

  #drawColumns(strip: WaveStrip, budget?: PeakBudget): void {
    const { left, right } = strip;
    const pairs = this.#pairs;
    readColumns(strip, pairs, budget);
    for (let column = 0; column < right - left; column++) {
      if (!(pairs[column * 2] <= pairs[column * 2 + 1])) continue;
      const top = heightOf(strip, pairs[column * 2 + 1], 1);
      const bottom = heightOf(strip, pairs[column * 2], 1);
      const height = Math.max(1, Math.round(bottom) - Math.round(top));
      this.#context.fillRect(
        left + column,
        height > 1 ? Math.round(top) : Math.floor((top + bottom) / 2),
        1,
        height,
      );
    }
  }

  #drawLine(strip: WaveStrip): void {
    const { first, count, samples } = readSamples(strip);
    const { left, right, start, framesPerPixel } = strip;
    this.#context.save();
    this.#context.beginPath();
    this.#context.rect(left, 0, right - left, this.#canvas.height);
    this.#context.clip();
    this.#context.beginPath();
    for (let i = 0; i < count; i++) {
      const x = left + (first + i - start) / framesPerPixel;
      this.#context.lineTo(x, heightOf(strip, samples[i], 1.05));
    }
    this.#context.stroke();
    this.#context.restore();
  }
}

/** Converts a sample value to device pixels from the top. */
function heightOf({ top, bottom, amp }: WaveStrip, value: number, limit: number): number {
  return (top + bottom) / 2 - (Math.min(limit, Math.max(-limit, value * amp)) * (bottom - top)) / 2;
}
