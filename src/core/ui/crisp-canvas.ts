import { createManualAnimation } from './manual-animation';

const canvasLabelSize = globalThis.matchMedia?.('(pointer: coarse)').matches ? 11 : 10;

/** The font of labels drawn on canvases: rulers, meters, graphs. Devices held in the hand have larger ones. */
export const canvasLabelFont = `${canvasLabelSize}px system-ui, -apple-system, sans-serif`;

/**
 * Gives a canvas whole device pixels for its place on the page, so that the browser never stretches it.
 * Sizes are in layout pixels; `dpr` is device pixels per layout pixel.
 */
export function fitCanvas(canvas: HTMLCanvasElement, width: number, height: number, dpr: number): void {
  const deviceWidth = Math.max(1, Math.round(width * dpr));
  const deviceHeight = Math.max(1, Math.round(height * dpr));
  // Setting the size clears the canvas, also when it stays the same.
  if (canvas.width !== deviceWidth) canvas.width = deviceWidth;
  if (canvas.height !== deviceHeight) canvas.height = deviceHeight;
  canvas.style.width = `${deviceWidth / dpr}px`;
  canvas.style.height = `${deviceHeight / dpr}px`;
  // At odd zooms of the page its place lies between device pixels, and it would be blurred to fit.
  canvas.style.imageRendering = 'pixelated';
}

/** How far apart dashed lines stand on average when they hide nothing. */
const clearSpacing = 8;

/** By dash length and colour. */
const dashPatterns = new Map<string, CanvasPattern>();

/**
 * A surface for rulers, grids and marks. It is drawn on in layout pixels, but every edge falls on a whole
 * device pixel, so that lines are sharp and equally strong at any zoom of the page.
 */
export class CrispCanvas {
  readonly el = document.createElement('canvas');
  /** For text, curves and whatever else needs no sharp edges. */
  readonly context = this.el.getContext('2d')!;
  width = 0;
  height = 0;
  dpr = 1;
  /** Its place in the window. */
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

  /** Empties the surface, for a new drawing. */
  clear(): void {
    this.context.setTransform(1, 0, 0, 1, 0, 0);
    this.context.clearRect(0, 0, this.el.width, this.el.height);
    this.context.setTransform(this.dpr, 0, 0, this.dpr, 0, 0);
  }

  /** Fills a box. Boxes that share an edge neither overlap nor leave a gap. */
  fill(color: string | CanvasGradient, left: number, top: number, right: number, bottom: number): void {
    const x = this.#snap(left);
    const y = this.#snap(top);
    this.context.fillStyle = color;
    this.context.fillRect(x, y, this.#snap(right) - x, this.#snap(bottom) - y);
  }

  /** An upright line, one layout pixel wide. */
  verticalLine(color: string, x: number, top = 0, bottom = this.height): void {
    const left = this.#snap(x);
    this.fill(color, left, top, left + this.#hairline, bottom);
  }

  /** A level line, one layout pixel high. */
  horizontalLine(color: string, y: number, left = 0, right = this.width): void {
    const top = this.#snap(y);
    this.fill(color, left, top, right, top + this.#hairline);
  }

  /**
   * Upright lines of short dashes over the whole height. Of those in one place, one is drawn. Where there are many, they
   * are faint, so that what lies below stays in sight.
   */
  dashedLines(color: string, places: readonly number[]): void {
    if (places.length === 0) return;
    const { context, dpr, el } = this;
    context.save();
    context.resetTransform();
    context.fillStyle = this.#dashes(color);
    const columns = new Set(places.map((x) => Math.round(x * dpr)));
    context.globalAlpha = Math.min(1, this.width / columns.size / clearSpacing);
    const line = Math.max(1, Math.floor(dpr));
    for (const column of columns) {
      // Neighbours are one box: a thousand of them would take longer than a display frame.
      if (columns.has(column - line)) continue;
      let end = column + line;
      while (columns.has(end)) end += line;
      context.fillRect(column, 0, end - column, el.height);
    }
    context.restore();
  }

  /** A pattern, since the browser's own dashes take far longer for thousands of lines. */
  #dashes(color: string): CanvasPattern {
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

/** Moves an upright mark over a canvas without drawing anything, and hides it outside. */
export function placeMark(mark: HTMLElement, x: number, { width, dpr, left }: CrispCanvas): void {
  mark.hidden = x < -1 || x > width + 1;
  if (mark.hidden) return;
  const way = wayOf(mark);
  way.currentTime = markReach + Math.round((left + x) * dpr) / dpr - left;
}

/** How far a mark can go to either side. A power of two, so that no place between loses its exactness. */
const markReach = 2 ** 15;
const ways = new WeakMap<HTMLElement, Animation>();

/**
 * A mark moves with every display frame. Each new transform has the browser sort all layers of the page anew; another
 * moment of an animation that stands still does not.
 */
function wayOf(mark: HTMLElement): Animation {
  let way = ways.get(mark);
  if (!way) {
    const transform = [`translateX(${-markReach}px)`, `translateX(${markReach}px)`];
    way = createManualAnimation(mark, { transform }, { duration: 2 * markReach });
    ways.set(mark, way);
  }
  return way;
}
