import { buildElement } from '../core/ui/element';

/** The time in milliseconds after which a lost context is assumed to stay lost. */
const maxResetMs = 3000;

/** A renderer for a `GpuCanvas`. */
interface GpuRenderer {
  /** Sizes are in layout pixels; `dpr` is the number of device pixels per layout pixel. */
  resize(width: number, height: number, dpr: number): void;
  /** Releases all GPU resources at once. */
  dispose(): void;
}

/**
 * The element of an image that is drawn on the GPU. It holds a WebGL context only between `open` and `release`, so that
 * hidden editors need none: browsers allow only a few contexts, and drop the oldest without an error.
 */
export class GpuCanvas<Renderer extends GpuRenderer> {
  readonly el = buildElement('div', { 'aria-hidden': true });
  readonly #className: string;
  readonly #create: (canvas: HTMLCanvasElement, redraw: () => void) => Renderer;
  readonly #redraw: () => void;
  #renderer: Renderer | null = null;
  #size: [width: number, height: number, dpr: number] = [1, 1, 1];

  /** `redraw` is called after a reset of the GPU, which clears the image. */
  constructor(
    className: string,
    create: (canvas: HTMLCanvasElement, redraw: () => void) => Renderer,
    redraw: () => void,
  ) {
    this.#className = className;
    this.#create = create;
    this.#redraw = redraw;
  }

  resize(width: number, height: number, dpr: number): void {
    this.#size = [width, height, dpr];
    this.#renderer?.resize(width, height, dpr);
  }

  /** Returns the renderer. It is created again after a release. */
  open(): Renderer {
    if (this.#renderer) return this.#renderer;
    // Always on a new canvas: one whose context was released never gets another.
    const canvas = buildElement('canvas', { class: this.#className });
    this.el.append(canvas);
    const renderer = this.#create(canvas, this.#redraw);
    renderer.resize(...this.#size);
    canvas.addEventListener('webglcontextlost', () => {
      setTimeout(() => this.#replaceLostCanvas(canvas), maxResetMs);
    });
    this.#renderer = renderer;
    return renderer;
  }

  release(): void {
    this.#renderer?.dispose();
    this.#renderer = null;
    this.el.replaceChildren();
  }

  /**
   * Replaces the canvas if its context is still lost, since browsers block WebGL for pages that seem to have crashed
   * the GPU. It is then drawn without one.
   */
  #replaceLostCanvas(canvas: HTMLCanvasElement): void {
    if (!this.el.contains(canvas) || !canvas.getContext('webgl2')?.isContextLost()) return;
    this.release();
    this.#redraw();
  }
}
