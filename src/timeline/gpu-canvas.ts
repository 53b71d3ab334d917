import { buildElement } from '../core/ui/element';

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
  readonly #create: (canvas: HTMLCanvasElement) => Renderer;
  #renderer: Renderer | null = null;
  #size: [width: number, height: number, dpr: number] = [1, 1, 1];

  constructor(className: string, create: (canvas: HTMLCanvasElement) => Renderer) {
    this.#className = className;
    this.#create = create;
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
    this.#renderer = this.#create(canvas);
    this.#renderer.resize(...this.#size);
    this.el.append(canvas);
    return this.#renderer;
  }

  release(): void {
    this.#renderer?.dispose();
    this.#renderer = null;
    this.el.replaceChildren();
  }
}
