import { buildElement } from '../core/ui/element';

/** How long the GPU may be gone until it is clear that it doesn't come back. In milliseconds. */
const longestReset = 3000;

/** What draws on a `GpuCanvas`. */
interface GpuRenderer {
  /** Layout pixels, and device pixels per layout pixel. */
  resize(width: number, height: number, dpr: number): void;
  /** Gives back what it holds of the GPU, at once. */
  dispose(): void;
}

/**
 * The place of a picture that is drawn on the GPU. It holds a context only from `open` until `release`, so that
 * editors behind the one on the stage hold none: a browser keeps a few of them and takes the oldest away without a
 * word.
 */
export class GpuCanvas<Renderer extends GpuRenderer> {
  readonly el = buildElement('div', { 'aria-hidden': true });
  readonly #className: string;
  readonly #create: (canvas: HTMLCanvasElement, redraw: () => void) => Renderer;
  readonly #redraw: () => void;
  #renderer: Renderer | null = null;
  #size: [width: number, height: number, dpr: number] = [1, 1, 1];

  /** `redraw` is called when the system has reset the GPU, and with it all that was drawn. */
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

  /** The renderer, made anew if it was released. */
  open(): Renderer {
    if (this.#renderer) return this.#renderer;
    // Always on a new canvas, since one whose context was given back never gets another.
    const canvas = buildElement('canvas', { class: this.#className });
    this.el.append(canvas);
    const renderer = this.#create(canvas, this.#redraw);
    renderer.resize(...this.#size);
    canvas.addEventListener('webglcontextlost', () => {
      setTimeout(() => this.#replaceLost(canvas), longestReset);
    });
    this.#renderer = renderer;
    return renderer;
  }

  release(): void {
    this.#renderer?.dispose();
    this.#renderer = null;
    this.el.replaceChildren();
  }

  /** Browsers don't give the GPU back to a page that seems to have brought it down. Then it is drawn without. */
  #replaceLost(canvas: HTMLCanvasElement): void {
    if (!this.el.contains(canvas) || !canvas.getContext('webgl2')?.isContextLost()) return;
    this.release();
    this.#redraw();
  }
}
