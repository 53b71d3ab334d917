import type { PeakBudget } from '../audio/peaks';
import { parseCssColor } from '../core/ui/colors';
import { fitCanvas } from '../core/ui/crisp-canvas';
import { createGlProgram, type GlProgram } from './gl-program';
import { GpuResources } from './gpu-resources';
import { readColumns, readSamples, trimStrip, type WaveRenderer, type WaveStrip } from './wave-strip';

/**
 * Shader functions that convert sample values and pixels to positions. All shapes are boxes of two triangles, drawn in
 * one call without instancing, which would draw the boxes one after the other.
 */
const boxes = `#version 300 es
  precision highp sampler2D;
  uniform sampler2D uValues;
  uniform vec2 uSurface;
  /** The strip's centre and half its height, in pixels from the top, and the vertical zoom. */
  uniform vec3 uStrip;

  float heightOf(float value, float limit) {
    return uStrip.x - clamp(value * uStrip.z, -limit, limit) * uStrip.y;
  }

  vec4 place(vec2 pixel) {
    return vec4(pixel.x / uSurface.x * 2.0 - 1.0, 1.0 - pixel.y / uSurface.y * 2.0, 0.0, 1.0);
  }

  int box() {
    return gl_VertexID / 6;
  }

  vec2 corner() {
    int vertex = gl_VertexID % 6;
    vertex = min(vertex, 6 - vertex);
    return vec2(vertex & 1, vertex >> 1);
  }

  vec2 valuesAt(int index) {
    return texelFetch(uValues, ivec2(index, 0), 0).xy;
  }`;

/**
 * Draws a box per pixel column, aligned to whole pixels and at least one pixel high, so that silence is a thin line.
 */
const columnVertexShader = `${boxes}
  uniform float uFirst;

  void main() {
    vec2 extremes = valuesAt(box());
    float top = heightOf(extremes.y, 1.0);
    float bottom = heightOf(extremes.x, 1.0);
    float thin = floor((top + bottom) / 2.0);
    top = bottom - top < 1.0 ? thin : floor(top + 0.5);
    bottom = max(top + 1.0, floor(bottom + 0.5));
    float x = uFirst + float(box()) + corner().x;
    gl_Position = extremes.x > extremes.y ? vec4(2.0) : place(vec2(x, mix(top, bottom, corner().y)));
  }`;

const columnFragmentShader = `#version 300 es
  precision mediump float;
  uniform vec4 uColor;
  out vec4 color;

  void main() {
    color = uColor;
  }`;

/** Draws a box around the line from one sample to the next, or around a single sample for a dot. */
const traceVertexShader = `${boxes}
  uniform float uFirst;
  uniform float uStep;
  uniform float uRadius;
  uniform bool uDots;
  out vec2 pixel;
  flat out vec2 from;
  /** The vector to the next sample, in pixels. */
  flat out vec2 segment;

  void main() {
    from = vec2(uFirst + float(box()) * uStep, heightOf(valuesAt(box()).x, 1.05));
    segment = uDots ? vec2(0.0) : vec2(uStep, heightOf(valuesAt(box() + 1).x, 1.05) - from.y);
    vec2 along = (uDots ? vec2(1.0, 0.0) : normalize(segment)) * (uRadius + 1.0);
    vec2 across = vec2(-along.y, along.x);
    pixel = mix(from - along, from + segment + along, corner().x) + across * (corner().y * 2.0 - 1.0);
    gl_Position = place(pixel);
  }`;

const traceFragmentShader = `#version 300 es
  precision highp float;
  uniform vec4 uColor;
  uniform float uRadius;
  in vec2 pixel;
  flat in vec2 from;
  flat in vec2 segment;
  out vec4 color;

  void main() {
    vec2 offset = pixel - from;
    float reached = clamp(dot(offset, segment) / max(dot(segment, segment), 1e-6), 0.0, 1.0);
    color = uColor * clamp(uRadius + 0.5 - distance(offset, segment * reached), 0.0, 1.0);
  }`;

/** An empty column: its minimum is above its maximum. */
const emptyColumn = [1, -1];

interface Programs {
  columns: GlProgram;
  trace: GlProgram;
}

/** Draws waveforms by WebGL, each channel with one texture upload and one draw call. */
export class WaveGlRenderer implements WaveRenderer {
  readonly #gl: WebGL2RenderingContext;
  readonly #canvas: HTMLCanvasElement;
  readonly #programs: GpuResources<Programs>;
  #pairs = new Float32Array(0);
  #dpr = 1;

  constructor(gl: WebGL2RenderingContext, onRestore: () => void) {
    this.#gl = gl;
    this.#canvas = gl.canvas as HTMLCanvasElement;
    this.#programs = new GpuResources(gl, () => createPrograms(gl), onRestore);
  }

  resize(width: number, height: number, dpr: number): void {
    fitCanvas(this.#canvas, width, height, dpr);
    this.#dpr = dpr;
    if (this.#pairs.length < this.#canvas.width * 2) this.#pairs = new Float32Array(this.#canvas.width * 2);
  }

  clear(): void {
    this.#gl.viewport(0, 0, this.#canvas.width, this.#canvas.height);
    this.#gl.clear(this.#gl.COLOR_BUFFER_BIT);
  }

  draw(wholeStrip: WaveStrip, budget?: PeakBudget): void {
    const strip = trimStrip(wholeStrip, this.#canvas.width);
    const programs = this.#programs.current;
    if (!programs || strip.right <= strip.left) return;
    if (strip.framesPerPixel > 1) this.#drawColumns(programs, strip, budget);
    else this.#drawTrace(programs, strip);
  }

  dispose(): void {
    this.#programs.dispose();
  }

  #drawColumns({ columns }: Programs, strip: WaveStrip, budget?: PeakBudget): void {
    const gl = this.#gl;
    const pairs = this.#pairs;
    let end = strip.right - strip.left;
    readColumns(strip, pairs, budget);
    let first = 0;
    while (first < end && Number.isNaN(pairs[first * 2])) first++;
    while (end > first && Number.isNaN(pairs[end * 2 - 1])) end--;
    if (first === end) return;
    for (let i = first * 2; i < end * 2; i += 2) {
      if (Number.isNaN(pairs[i])) pairs.set(emptyColumn, i);
    }
    this.#use(columns, strip);
    gl.uniform1f(columns.uniforms.uFirst, strip.left + first);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RG32F, end - first, 1, 0, gl.RG, gl.FLOAT, pairs, first * 2);
    gl.drawArrays(gl.TRIANGLES, 0, (end - first) * 6);
  }

  #drawTrace({ trace }: Programs, strip: WaveStrip): void {
    const gl = this.#gl;
    const { first, count, samples } = readSamples(strip);
    if (count <= 0) return;
    const pixelsPerSample = 1 / strip.framesPerPixel;
    this.#use(trace, strip);
    gl.uniform1f(trace.uniforms.uFirst, strip.left + (first - strip.start) * pixelsPerSample);
    gl.uniform1f(trace.uniforms.uStep, pixelsPerSample);
    gl.uniform1f(trace.uniforms.uRadius, 0.6 * this.#dpr);
    gl.uniform1i(trace.uniforms.uDots, 0);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.R32F, samples.length, 1, 0, gl.RED, gl.FLOAT, samples);
    // The line continues to the next sample outside of either edge.
    gl.enable(gl.SCISSOR_TEST);
    gl.scissor(strip.left, 0, strip.right - strip.left, this.#canvas.height);
    // Successive segments overlap at the samples. With `MAX`, the pixels there don't become more opaque.
    gl.blendEquation(gl.MAX);
    gl.drawArrays(gl.TRIANGLES, 0, (count - 1) * 6);
    if (pixelsPerSample >= 6 * this.#dpr) {
      gl.uniform1i(trace.uniforms.uDots, 1);
      gl.uniform1f(trace.uniforms.uRadius, Math.min(3.5, 1.5 * this.#dpr));
      gl.drawArrays(gl.TRIANGLES, 0, count * 6);
    }
    gl.blendEquation(gl.FUNC_ADD);
    gl.disable(gl.SCISSOR_TEST);
  }

  #use({ program, uniforms }: GlProgram, { top, bottom, amp, color, opacity = 1 }: WaveStrip): void {
    const gl = this.#gl;
    const [red, green, blue, ownAlpha] = parseCssColor(color);
    const alpha = ownAlpha * opacity;
    gl.useProgram(program);
    gl.uniform2f(uniforms.uSurface, this.#canvas.width, this.#canvas.height);
    gl.uniform3f(uniforms.uStrip, (top + bottom) / 2, (bottom - top) / 2, amp);
    gl.uniform4f(uniforms.uColor, red * alpha, green * alpha, blue * alpha, alpha);
  }
}

function createPrograms(gl: WebGL2RenderingContext): Programs {
  gl.enable(gl.BLEND);
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST);
  return {
    columns: createGlProgram(gl, columnVertexShader, columnFragmentShader),
    trace: createGlProgram(gl, traceVertexShader, traceFragmentShader),
  };
}
