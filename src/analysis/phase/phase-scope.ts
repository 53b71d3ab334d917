import { formatRgba, parseCssColor, readCssVar } from '../../core/ui/colors';
import { canvasLabelFont, fitCanvas } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';

export type PhaseMode = 'gonio' | 'lines' | 'density' | 'xy';

export interface StereoSamples {
  readonly L: Float32Array;
  readonly R: Float32Array;
}

export interface ScopeSettings {
  readonly mode: PhaseMode;
  /** The number of newest samples to draw. */
  readonly count: number;
  readonly normalize: boolean;
}

const maxGain = 30;
const silencePeak = 1e-4;
/** The number of cells on each side of the density plot. */
const densityResolution = 160;
/** Lower densities count as 0. */
const minDensity = 0.01;
/** In pixels. In a smaller scope the labels would overlap. */
const minLabelledRadius = 28;

/**
 * A vectorscope with persistence: draws the samples of both channels against each other, and fades out earlier ones.
 */
export class PhaseScope {
  readonly el = buildElement('canvas', { 'aria-hidden': 'true' });
  readonly #context = this.el.getContext('2d', { alpha: false })!;
  readonly #density = new Float32Array(densityResolution * densityResolution);
  readonly #densityImage = new OffscreenCanvas(densityResolution, densityResolution);
  #isCleared = true;
  #width = 0;
  #height = 0;

  /** Also clears the scope. */
  resize(width: number, height: number): void {
    this.#width = width;
    this.#height = height;
    fitCanvas(this.el, width, height, devicePixelRatio);
    this.clear();
  }

  /** Makes the next frame begin without traces of earlier ones. */
  clear(): void {
    this.#isCleared = true;
    this.#density.fill(0);
  }

  draw(samples: StereoSamples | null, settings: ScopeSettings, notice: string): void {
    const context = this.#context;
    const size = Math.min(this.#width, this.#height) - 16;
    if (size <= 0) return;
    context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
    context.globalAlpha = this.#isCleared || !samples ? 1 : 0.35;
    context.fillStyle = readCssVar('--bg-editor');
    context.fillRect(0, 0, this.#width, this.#height);
    context.globalAlpha = 1;
    this.#isCleared = false;
    context.translate(this.#width / 2, this.#height / 2);
    drawAxes(context, size / 2, settings.mode === 'xy');
    if (samples) this.#drawSamples(samples, settings, 0.95 * (size / 2));
    else drawNotice(context, notice, 0.55 * (size / 2));
  }

  #drawSamples({ L, R }: StereoSamples, { mode, count, normalize }: ScopeSettings, radius: number): void {
    const context = this.#context;
    const left = L.subarray(-count);
    const right = R.subarray(-count);
    const gain = normalize ? normalizingGain(left, right) : 1;
    const cos45 = Math.SQRT1_2;
    const points = Array.from(left, (l, i): [x: number, y: number] => {
      const r = right[i];
      return mode === 'xy'
        ? [clamp(gain * l), clamp(gain * r)]
        : [clamp(gain * (r - l) * cos45), clamp(gain * (l + r) * cos45)];
    });
    if (mode === 'density') {
      this.#drawDensity(points, radius);
      return;
    }
    context.fillStyle = context.strokeStyle = readCssVar('--wave');
    if (mode === 'lines') {
      context.beginPath();
      for (const [x, y] of points) context.lineTo(radius * x, -radius * y);
      context.globalAlpha = 0.8;
      context.lineWidth = 1;
      context.stroke();
      context.globalAlpha = 1;
      return;
    }
    for (const [x, y] of points) context.fillRect(radius * x - 0.6, -radius * y - 0.6, 1.2, 1.2);
  }

  #drawDensity(points: readonly (readonly [x: number, y: number])[], radius: number): void {
    const density = this.#density;
    const cellOf = (share: number) =>
      Math.min(densityResolution - 1, Math.floor((share / 2) * densityResolution));
    for (let i = 0; i < density.length; i++) density[i] = density[i] > minDensity ? 0.9 * density[i] : 0;
    for (const [x, y] of points) density[cellOf(1 - y) * densityResolution + cellOf(x + 1)]++;
    const maxDensity = density.reduce((max, count) => Math.max(max, count), 0);
    const [red, green, blue] = parseCssColor(readCssVar('--wave'));
    const picture = new ImageData(densityResolution, densityResolution);
    const { data } = picture;
    const scale = 255 / Math.log(1 + maxDensity);
    for (let i = 0; i < density.length; i++) {
      if (density[i] === 0) continue;
      data[4 * i] = 255 * red;
      data[4 * i + 1] = 255 * green;
      data[4 * i + 2] = 255 * blue;
      data[4 * i + 3] = scale * Math.log(1 + density[i]);
    }
    this.#densityImage.getContext('2d')!.putImageData(picture, 0, 0);
    this.#context.drawImage(this.#densityImage, -radius, -radius, 2 * radius, 2 * radius);
  }
}

/** Draws the axes: a diamond for mid and side, or a square for left and right. */
function drawAxes(context: CanvasRenderingContext2D, half: number, isSquare: boolean): void {
  context.strokeStyle = readCssVar('--grid-strong');
  context.lineWidth = 1;
  context.beginPath();
  if (isSquare) context.rect(-half, -half, 2 * half, 2 * half);
  else {
    context.moveTo(0, -half);
    context.lineTo(half, 0);
    context.lineTo(0, half);
    context.lineTo(-half, 0);
    context.closePath();
  }
  context.moveTo(-half, 0);
  context.lineTo(half, 0);
  context.moveTo(0, -half);
  context.lineTo(0, half);
  context.stroke();
  if (half < minLabelledRadius) return;
  context.font = canvasLabelFont;
  context.fillStyle = readCssVar('--text-dim');
  const write = (
    text: string,
    x: number,
    y: number,
    align: CanvasTextAlign,
    baseline: CanvasTextBaseline,
  ) => {
    context.textAlign = align;
    context.textBaseline = baseline;
    context.fillText(text, x, y);
  };
  if (isSquare) {
    write('L', half - 4, -3, 'right', 'bottom');
    write('R', 5, 4 - half, 'left', 'top');
    return;
  }
  write('M', 6, -half, 'left', 'top');
  write('L', -half / 2 - 6, -half / 2 - 2, 'right', 'bottom');
  write('R', half / 2 + 6, -half / 2 - 2, 'left', 'bottom');
  write('S', half, -5, 'right', 'bottom');
}

function drawNotice(context: CanvasRenderingContext2D, text: string, y: number): void {
  context.fillStyle = readCssVar('--text-dim');
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  const { width } = context.measureText(text);
  context.fillStyle = formatRgba(parseCssColor(readCssVar('--bg-editor')), 0.85);
  if (text) context.fillRect(-width / 2 - 4, y - 8, width + 8, 16);
  context.fillStyle = readCssVar('--text-dim');
  context.fillText(text, 0, y);
}

/** The gain that normalizes the peak to 1, up to a limit. */
function normalizingGain(left: Float32Array, right: Float32Array): number {
  let peak = 0;
  for (const samples of [left, right]) for (const value of samples) peak = Math.max(peak, Math.abs(value));
  return peak > silencePeak ? Math.min(maxGain, 1 / peak) : 1;
}

function clamp(value: number): number {
  return Math.min(1, Math.max(-1, value));
}
