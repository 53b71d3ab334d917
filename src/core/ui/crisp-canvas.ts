import { createManualAnimation } from './manual-animation';

const canvasLabelSize = globalThis.matchMedia?.('(pointer: coarse)').matches ? 11 : 10;

/** The font of labels on canvases, such as rulers, meters and graphs. It is larger on touch devices. */
export const canvasLabelFont = `${canvasLabelSize}px system-ui, -apple-system, sans-serif`;

/**
 * Sizes a canvas in whole device pixels, so that the browser doesn't scale it. `width` and `height` are in layout
 * pixels; `dpr` is the number of device pixels per layout pixel.
 */
export function fitCanvas(canvas: HTMLCanvasElement, width: number, height: number, dpr: number): void {
  const deviceWidth = Math.max(1, Math.round(width * dpr));
  const deviceHeight = Math.max(1, Math.round(height * dpr));
  // Setting the size clears the canvas, also when it stays the same.
  if (canvas.width !== deviceWidth) canvas.width = deviceWidth;
  if (canvas.height !== deviceHeight) canvas.height = deviceHeight;
  canvas.style.width = `${deviceWidth / dpr}px`;
  canvas.style.height = `${deviceHeight / dpr}px`;
  // At fractional zoom levels, the canvas lies between device pixels, and would be blurred by interpolation.
  canvas.style.imageRendering = 'pixelated';
}

/** The average distance in pixels from which on dashed lines are opaque. */
const opaqueSpacing = 8;

/** A cache, by dash length and colour. */
const dashPatterns = new Map<string, CanvasPattern>();

/**
 * A canvas for rulers, grids and marks. Coordinates are in layout pixels, but edges are snapped to device pixels, so
 * that lines are sharp and equally strong at any zoom of the page.
 */
export class CrispCanvas {
  readonly el = document.createElement('canvas');
  /** For text, curves and other shapes without sharp edges. */
  readonly context = this.el.getContext('2d')!;
  width = 0;
  height = 0;
  dpr = 1;
  /** The position of the left edge in the window. */
  left = 0;

  constructor(className = '') {
    this.el.className = className;
    this.el.setAttribute('aria-hidden', 'true');
  }

  resize(width: number, height: number, dpr = window.devicePixelRatio): void {
    fitCanvas(this.el, width, height, dpr);
    this.width = width;
    this.height = height;
    this.dpr = dpr;
    this.left = this.el.getBoundingClientRect().left;
  }

  clear(): void {
    this.context.setTransform(1, 0, 0, 1, 0, 0);
    this.context.clearRect(0, 0, this.el.width, this.el.height);
    // If nothing is drawn after it, Chromium's GPU rasterization can lose a clear of the whole canvas.
    this.context.clearRect(0, 0, 1, 1);
    this.context.setTransform(this.dpr, 0, 0, this.dpr, 0, 0);
  }

  /** Fills a rectangle. Rectangles with a common edge neither overlap nor leave a gap. */
  fill(color: string | CanvasGradient, left: number, top: number, right: number, bottom: number): void {
    const x = this.#snap(left);
    const y = this.#snap(top);
    this.context.fillStyle = color;
    this.context.fillRect(x, y, this.#snap(right) - x, this.#snap(bottom) - y);
  }

  /** Draws a vertical line, one layout pixel wide. */
  verticalLine(color: string, x: number, top = 0, bottom = this.height): void {
    const left = this.#snap(x);
    this.fill(color, left, top, left + this.#hairline, bottom);
  }

  /** Draws a horizontal line, one layout pixel high. */
  horizontalLine(color: string, y: number, left = 0, right = this.width): void {
    const top = this.#snap(y);
    this.fill(color, left, top, right, top + this.#hairline);
  }

  /**
   * Draws vertical dashed lines over the whole height. Lines at the same device pixel are drawn once. The more lines
   * there are, the more transparent they become, so that the content below stays visible.
   */
  dashedLines(color: string, places: readonly number[]): void {
    if (places.length === 0) return;
    const { context, dpr, el } = this;
    context.save();
    context.resetTransform();
    context.fillStyle = this.#dashPattern(color);
    const columns = new Set(places.map((x) => Math.round(x * dpr)));
    context.globalAlpha = Math.min(1, this.width / columns.size / opaqueSpacing);
    const line = Math.max(1, Math.floor(dpr));
    for (const column of columns) {
      // Adjacent lines are merged into one rectangle, since thousands of them would take longer than a display frame.
      if (columns.has(column - line)) continue;
      let end = column + line;
      while (columns.has(end)) end += line;
      context.fillRect(column, 0, end - column, el.height);
    }
    context.restore();
  }

  /** Returns a cached pattern of dashes, which is far faster than `setLineDash` for thousands of lines. */
  #dashPattern(color: string): CanvasPattern {
    const dash = Math.round(3 * this.dpr);
    const key = `${dash} ${color}`;
    let pattern = dashPatterns.get(key);
    if (!pattern) {
      const tile = new OffscreenCanvas(1, 2 * dash);
      const context = tile.getContext('2d')!;
      context.fillStyle = color;
      context.fillRect(0, 0, 1, dash);
      pattern = context.createPattern(tile, 'repeat')!;
      dashPatterns.set(key, pattern);
    }
    return pattern;
  }

  get #hairline(): number {
    return Math.max(1, Math.floor(this.dpr)) / this.dpr;
  }

  #snap(position: number): number {
    return Math.round(position * this.dpr) / this.dpr;
  }
}

/** Moves a vertical mark over a canvas without redrawing, and hides it outside. */
export function placeMark(mark: HTMLElement, x: number, { width, dpr, left }: CrispCanvas): void {
  mark.hidden = x < -1 || x > width + 1;
  if (mark.hidden) return;
  const animation = markAnimationOf(mark);
  animation.currentTime = maxMarkOffset + Math.round((left + x) * dpr) / dpr - left;
}

/** The maximum distance of a mark to either side. A power of two, so that positions in between are exact. */
const maxMarkOffset = 2 ** 15;
const markAnimations = new WeakMap<HTMLElement, Animation>();

/**
 * Returns the animation that positions a mark. Marks move in every display frame: a new transform would make the
 * browser sort all layers of the page again, a new `currentTime` of a paused animation doesn't.
 */
function markAnimationOf(mark: HTMLElement): Animation {
  let animation = markAnimations.get(mark);
  if (!animation) {
    const transform = [`translateX(${-maxMarkOffset}px)`, `translateX(${maxMarkOffset}px)`];
    animation = createManualAnimation(mark, { transform }, { duration: 2 * maxMarkOffset });
    markAnimations.set(mark, animation);
  }
  return animation;
}
