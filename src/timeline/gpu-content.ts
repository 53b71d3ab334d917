/**
 * What a renderer keeps on the GPU: programs, textures, buffers. The system may take the context away at any time, and
 * all of this with it; once the context is back, it is made anew.
 */
export class GpuContent<Content> {
  readonly #gl: WebGL2RenderingContext;
  readonly #listening = new AbortController();
  #content: Content | null;

  /** `onRestore` has to draw again, since the picture is gone as well. */
  constructor(gl: WebGL2RenderingContext, create: () => Content, onRestore: () => void) {
    this.#gl = gl;
    const canvas = gl.canvas as HTMLCanvasElement;
    this.#content = gl.isContextLost() ? null : create();
    const { signal } = this.#listening;
    canvas.addEventListener(
      'webglcontextlost',
      (event) => {
        // Without this the browser would not bring the context back.
        event.preventDefault();
        this.#content = null;
        // Browsers show a white page with a sad face in its place.
        canvas.style.visibility = 'hidden';
      },
      { signal },
    );
    canvas.addEventListener(
      'webglcontextrestored',
      () => {
        this.#content = create();
        canvas.style.visibility = '';
        onRestore();
      },
      { signal },
    );
  }

  /** Null while the context is lost, when there is nothing to draw with. */
  get current(): Content | null {
    return this.#content;
  }

  /** Gives the context back at once. */
  dispose(): void {
    this.#listening.abort();
    this.#content = null;
    this.#gl.getExtension('WEBGL_lose_context')?.loseContext();
  }
}
