/**
 * The GPU resources of a renderer, such as programs, textures and buffers. The context can be lost at any time, along
 * with all of them. They are created again when it is restored.
 */
export class GpuResources<Resources> {
  readonly #gl: WebGL2RenderingContext;
  readonly #listening = new AbortController();
  #resources: Resources | null;

  /** `onRestore` must redraw, since the image is lost, too. */
  constructor(gl: WebGL2RenderingContext, create: () => Resources, onRestore: () => void) {
    this.#gl = gl;
    const canvas = gl.canvas as HTMLCanvasElement;
    this.#resources = gl.isContextLost() ? null : create();
    const { signal } = this.#listening;
    canvas.addEventListener(
      'webglcontextlost',
      (event) => {
        // Without this, the browser would not restore the context.
        event.preventDefault();
        this.#resources = null;
        // Browsers replace the canvas by a white page with a sad face.
        canvas.style.visibility = 'hidden';
      },
      { signal },
    );
    canvas.addEventListener(
      'webglcontextrestored',
      () => {
        this.#resources = create();
        canvas.style.visibility = '';
        onRestore();
      },
      { signal },
    );
  }

  /** Null while the context is lost and nothing can be drawn. */
  get current(): Resources | null {
    return this.#resources;
  }

  /** Releases the context at once. */
  dispose(): void {
    this.#listening.abort();
    this.#resources = null;
    this.#gl.getExtension('WEBGL_lose_context')?.loseContext();
  }
}
