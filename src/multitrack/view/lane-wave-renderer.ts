import type { PeakBudget } from '../../audio/peaks';
import { type Color, parseCssColor } from '../../core/ui/colors';
import { fitCanvas } from '../../core/ui/crisp-canvas';
import { createGlProgram, type GlProgram } from '../../timeline/gl-program';
import { GpuResources } from '../../timeline/gpu-resources';
import { WaveCanvasRenderer } from '../../timeline/wave-canvas';
import type { WaveStrip } from '../../timeline/wave-strip';
import { PeakTiles } from './peak-tiles';

/** The size of a texture row: peak columns in one texture, strips in the other. */
const textureWidth = 2048;
const stripsPerRow = 512;
const texelsPerStrip = 3;

/**
 * Each strip is a rectangle of two triangles, with its position, the index of its first peak column, and its colour.
 * The fragment shader looks up the peak column of each pixel, and colours the pixels between its minimum and maximum.
 * Silence is a line of one pixel.
 */
const vertexShader = `#version 300 es
  precision highp sampler2D;
  uniform sampler2D uStrips;
  uniform vec2 uSurface;
  flat out vec4 box;
  flat out vec3 columns;
  flat out vec4 color;

  vec4 stripAt(int texel) {
    int strip = gl_VertexID / 6;
    int row = strip / ${stripsPerRow};
    return texelFetch(uStrips, ivec2((strip - row * ${stripsPerRow}) * ${texelsPerStrip} + texel, row), 0);
  }

  void main() {
    box = stripAt(0);
    columns = stripAt(1).xyz;
    color = stripAt(2);
    int vertex = gl_VertexID % 6;
    vertex = min(vertex, 6 - vertex);
    vec2 pixel = vec2((vertex & 1) == 0 ? box.x : box.z, (vertex >> 1) == 0 ? box.y : box.w);
    gl_Position = vec4(pixel.x / uSurface.x * 2.0 - 1.0, 1.0 - pixel.y / uSurface.y * 2.0, 0.0, 1.0);
  }`;

const fragmentShader = `#version 300 es
  precision highp float;
  precision highp sampler2D;
  uniform sampler2D uColumns;
  uniform vec2 uSurface;
  flat in vec4 box;
  /** The index of the first peak column, the fraction of it that is left of the box, and the vertical zoom. */
  flat in vec3 columns;
  flat in vec4 color;
  out vec4 pixelColor;

  void main() {
    int column = int(columns.x) + int(floor(gl_FragCoord.x - 0.5 - box.x + columns.y + 0.001));
    vec2 values = texelFetch(uColumns, ivec2(column % ${textureWidth}, column / ${textureWidth}), 0).xy;
    if (values.x > values.y) discard;
    float middle = (box.y + box.w) / 2.0;
    float reach = (box.w - box.y) / 2.0;
    vec2 edges = middle - clamp(values.yx * columns.z, -1.0, 1.0) * reach;
    float thin = floor((edges.x + edges.y) / 2.0);
    float top = edges.y - edges.x < 1.0 ? thin : floor(edges.x + 0.5);
    float bottom = max(top + 1.0, floor(edges.y + 0.5));
    float y = uSurface.y - gl_FragCoord.y;
    if (y < top || y > bottom) discard;
    pixelColor = color;
  }`;

interface WaveResources {
  readonly program: GlProgram;
  readonly columns: WebGLTexture;
  readonly strips: WebGLTexture;
}

/** Draws the waveforms of all visible clips. */
export interface LaneWaveRenderer {
  resize(width: number, height: number, dpr: number): void;
  draw(strips: readonly WaveStrip[], budget: PeakBudget): void;
  dispose(): void;
}

/** Creates a WebGL renderer, or a canvas renderer if WebGL 2 is unavailable. */
export function createLaneWaveRenderer(canvas: HTMLCanvasElement, onRestore: () => void): LaneWaveRenderer {
  const gl = canvas.getContext('webgl2', { antialias: false, depth: false });
  if (!gl) return new CanvasWaveRenderer(canvas);
  try {
    return new GpuWaveRenderer(gl, onRestore);
  } catch (error) {
    console.error('[multitrack] waveforms are drawn without the GPU', error);
    // A canvas that had a WebGL context can't get a 2D context.
    const replacement = canvas.cloneNode() as HTMLCanvasElement;
    canvas.replaceWith(replacement);
    return new CanvasWaveRenderer(replacement);
  }
}

/**
 * Draws all clips with one draw call. With one call per clip, a large session takes five times as long on the GPU
 * thread, and twice as long on the page.
 */
class GpuWaveRenderer implements LaneWaveRenderer {
  readonly #gl: WebGL2RenderingContext;
  readonly #canvas: HTMLCanvasElement;
  readonly #resources: GpuResources<WaveResources>;
  readonly #tiles = new PeakTiles();
  #columns = new Float32Array(textureWidth * 2);
  #strips = new Float32Array(stripsPerRow * texelsPerStrip * 4);
  readonly #colors = new Map<string, Color>();

  constructor(gl: WebGL2RenderingContext, onRestore: () => void) {
    this.#gl = gl;
    this.#canvas = gl.canvas as HTMLCanvasElement;
    this.#resources = new GpuResources(gl, () => createResources(gl), onRestore);
  }

  resize(width: number, height: number, dpr: number): void {
    fitCanvas(this.#canvas, width, height, dpr);
  }

  draw(strips: readonly WaveStrip[], budget: PeakBudget): void {
    const gl = this.#gl;
    const { width, height } = this.#canvas;
    const resources = this.#resources.current;
    if (!resources) return;
    gl.viewport(0, 0, width, height);
    gl.clear(gl.COLOR_BUFFER_BIT);
    const { count, columns } = this.#pack(strips, width, budget);
    if (count === 0) return;
    upload(gl, gl.TEXTURE0, resources.columns, this.#columns, textureWidth, columns, 2);
    const texels = count * texelsPerStrip;
    upload(gl, gl.TEXTURE1, resources.strips, this.#strips, stripsPerRow * texelsPerStrip, texels, 4);
    gl.useProgram(resources.program.program);
    gl.uniform2f(resources.program.uniforms.uSurface, width, height);
    gl.drawArrays(gl.TRIANGLES, 0, count * 6);
  }

  dispose(): void {
    this.#resources.dispose();
  }

  /** Writes the visible strips and their peak columns to the arrays for the textures. */
  #pack(strips: readonly WaveStrip[], width: number, budget: PeakBudget): { count: number; columns: number } {
    let count = 0;
    let columns = 0;
    for (const strip of strips) {
      const { channel, framesPerPixel, top, bottom, amp, color, opacity = 1 } = strip;
      const left = Math.max(0, strip.left);
      const right = Math.min(width, strip.right);
      if (right <= left) continue;
      const position = (strip.start + (left - strip.left) * framesPerPixel) / framesPerPixel;
      const first = Math.floor(position);
      const needed = right - left + 1;
      this.#columns = growArray(this.#columns, (columns + needed) * 2, textureWidth * 2);
      this.#tiles.read(channel, framesPerPixel, first, needed, this.#columns, columns * 2, budget);
      const at = count * texelsPerStrip * 4;
      this.#strips = growArray(this.#strips, at + texelsPerStrip * 4, stripsPerRow * texelsPerStrip * 4);
      const [red, green, blue, alpha] = this.#parse(color);
      const finalAlpha = alpha * opacity;
      const values = [left, top, right, bottom, columns, position - first, amp, 0];
      for (let i = 0; i < 8; i++) this.#strips[at + i] = values[i];
      this.#strips[at + 8] = red * finalAlpha;
      this.#strips[at + 9] = green * finalAlpha;
      this.#strips[at + 10] = blue * finalAlpha;
      this.#strips[at + 11] = finalAlpha;
      columns += needed;
      count++;
    }
    return { count, columns };
  }

  #parse(text: string): Color {
    let color = this.#colors.get(text);
    if (!color) this.#colors.set(text, (color = parseCssColor(text)));
    return color;
  }
}

/** The fallback without WebGL. */
class CanvasWaveRenderer implements LaneWaveRenderer {
  readonly #renderer: WaveCanvasRenderer;

  constructor(canvas: HTMLCanvasElement) {
    this.#renderer = new WaveCanvasRenderer(canvas);
  }

  resize(width: number, height: number, dpr: number): void {
    this.#renderer.resize(width, height, dpr);
  }

  draw(strips: readonly WaveStrip[], budget: PeakBudget): void {
    this.#renderer.clear();
    for (const strip of strips) this.#renderer.draw(strip, budget);
  }

  dispose(): void {
    this.#renderer.dispose();
  }
}

/** Returns the array, or a larger copy if it has less than `length` values. The size is a multiple of `row`. */
function growArray(
  values: Float32Array<ArrayBuffer>,
  length: number,
  row: number,
): Float32Array<ArrayBuffer> {
  if (length <= values.length) return values;
  const larger = new Float32Array(Math.ceil((length * 1.5) / row) * row);
  larger.set(values);
  return larger;
}

function upload(
  gl: WebGL2RenderingContext,
  unit: number,
  texture: WebGLTexture,
  values: Float32Array,
  width: number,
  texels: number,
  components: 2 | 4,
): void {
  const [internal, format] = components === 2 ? [gl.RG32F, gl.RG] : [gl.RGBA32F, gl.RGBA];
  gl.activeTexture(unit);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texImage2D(gl.TEXTURE_2D, 0, internal, width, Math.ceil(texels / width), 0, format, gl.FLOAT, values);
}

function createResources(gl: WebGL2RenderingContext): WaveResources {
  const program = createGlProgram(gl, vertexShader, fragmentShader);
  gl.enable(gl.BLEND);
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  gl.useProgram(program.program);
  gl.uniform1i(program.uniforms.uColumns, 0);
  gl.uniform1i(program.uniforms.uStrips, 1);
  const texture = () => {
    const made = gl.createTexture();
    gl.bindTexture(gl.TEXTURE_2D, made);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST);
    return made;
  };
  return { program, columns: texture(), strips: texture() };
}
