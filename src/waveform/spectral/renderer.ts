import { fitCanvas } from '../../core/ui/crisp-canvas';
import type { FrequencyScale } from '../../core/ui/plot/frequency-scale';
import { createGlProgram, type GlProgram } from '../../timeline/gl-program';
import { GpuResources } from '../../timeline/gpu-resources';
import type { Lane } from '../view/lanes';
import { type PlacedTile, spectrogramFloorDb } from './tile-loader';

/** The input of a drawing. Positions are in layout pixels from the top of the canvas. */
export interface SpectrogramPicture {
  readonly lanes: readonly (Lane & { readonly tiles: readonly PlacedTile[] })[];
  /** The frame at the left edge. */
  readonly start: number;
  readonly framesPerPixel: number;
  readonly scale: FrequencyScale;
  readonly nyquist: number;
  /** The levels of the first and the last colour, in dB. */
  readonly range: readonly [min: number, max: number];
  /** The colours of 256 levels as RGBA. */
  readonly colors: Uint8Array;
}

/** The first pass resamples a tile from frequency bins to the pixel rows of a lane. */
const rowsVertexShader = `#version 300 es
  void main() {
    gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2.0 - 1.0, 0.0, 1.0);
  }`;

/**
 * A row that spans several bins takes their maximum, so that a thin line is equally bright at any zoom. If a bin spans
 * several rows, the levels are interpolated by a Catmull-Rom spline.
 */
const rowsFragmentShader = `#version 300 es
  precision highp float;
  precision highp sampler2D;
  uniform sampler2D uTile;
  uniform float uBins;
  uniform float uNyquist;
  uniform bool uLog;
  uniform vec2 uFrequencies;
  uniform float uRows;
  out vec4 color;

  float binAt(float row) {
    float height = row / uRows;
    float frequency = uLog
      ? uFrequencies.x * pow(uFrequencies.y / uFrequencies.x, height)
      : mix(uFrequencies.x, uFrequencies.y, height);
    return clamp(frequency / uNyquist, 0.0, 1.0) * (uBins - 1.0);
  }

  float levelAt(int bin) {
    return texelFetch(uTile, ivec2(clamp(bin, 0, textureSize(uTile, 0).x - 1), int(gl_FragCoord.x)), 0).r;
  }

  float interpolatedLevelAt(float bin) {
    int first = int(bin);
    float x = fract(bin);
    float a = levelAt(first - 1);
    float b = levelAt(first);
    float c = levelAt(first + 1);
    float d = levelAt(first + 2);
    return b + 0.5 * x * (c - a + x * (2.0 * a - 5.0 * b + 4.0 * c - d + x * (3.0 * (b - c) + d - a)));
  }

  void main() {
    float level = interpolatedLevelAt(binAt(gl_FragCoord.y));
    int last = int(binAt(gl_FragCoord.y + 0.5));
    for (int bin = int(ceil(binAt(gl_FragCoord.y - 0.5))); bin <= last; bin++) level = max(level, levelAt(bin));
    color = vec4(level);
  }`;

const colorVertexShader = `#version 300 es
  /** The left and right edge of the tile in clip space. */
  uniform vec2 uX;
  out vec2 position;

  void main() {
    position = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    gl_Position = vec4(mix(uX.x, uX.y, position.x), position.y * 2.0 - 1.0, 0.0, 1.0);
  }`;

const colorFragmentShader = `#version 300 es
  precision highp float;
  precision highp sampler2D;
  uniform sampler2D uRowLevels;
  uniform sampler2D uColors;
  uniform vec2 uRange;
  uniform float uFloor;
  in vec2 position;
  out vec4 color;

  /** A pixel that spans several columns takes their maximum, so that a click is equally bright at any zoom. */
  float loudestLevel() {
    ivec2 size = textureSize(uRowLevels, 0);
    float column = position.x * float(size.x) - 0.5;
    float reach = 0.5 * fwidth(column);
    int row = min(int(position.y * float(size.y)), size.y - 1);
    int last = min(int(floor(column + reach)), size.x - 1);
    float level = texture(uRowLevels, position).r;
    for (int at = max(int(ceil(column - reach)), 0); at <= last; at++) {
      level = max(level, texelFetch(uRowLevels, ivec2(at, row), 0).r);
    }
    return level;
  }

  void main() {
    float decibels = uFloor * (1.0 - loudestLevel());
    float share = clamp((decibels - uRange.x) / (uRange.y - uRange.x), 0.0, 1.0);
    color = texelFetch(uColors, ivec2(share * 255.0 + 0.5, 0), 0);
  }`;

interface Content {
  rows: GlProgram;
  rowsFramebuffer: WebGLFramebuffer;
  coloring: GlProgram;
  colors: WebGLTexture;
}

/** A tile resampled to the pixel rows of a lane. */
interface TileRows {
  readonly texture: WebGLTexture;
  /** The cache key: the frequency range and the height. */
  readonly key: string;
}

/**
 * Draws spectrograms on the GPU. Tiles only contain levels: the frequency scale and the colours are applied here, so
 * that only settings of the analysis need new tiles. The resampled rows of visible tiles are cached, so that scrolling
 * only has to colour them.
 */
export class SpectrogramRenderer {
  readonly #canvas: HTMLCanvasElement;
  readonly #gl: WebGL2RenderingContext | null;
  readonly #content: GpuResources<Content> | null;
  #uploadedColors: Uint8Array | null = null;
  /** The cached rows of the tiles in the last drawing. */
  #rows = new Map<WebGLTexture, TileRows>();
  #width = 1;
  #dpr = 1;

  /** `onRestore` is called when a lost GPU context is restored. All tiles are lost then. */
  constructor(canvas: HTMLCanvasElement, onRestore: () => void) {
    this.#canvas = canvas;
    this.#gl = openContext(canvas);
    this.#content =
      this.#gl &&
      new GpuResources(
        this.#gl,
        () => createContent(this.#gl!),
        () => {
          this.#uploadedColors = null;
          this.#rows.clear();
          onRestore();
        },
      );
  }

  /** False if the browser doesn't offer WebGL2, and while the context is lost. */
  get available(): boolean {
    return Boolean(this.#content?.current);
  }

  resize(width: number, height: number, dpr: number): void {
    fitCanvas(this.#canvas, width, height, dpr);
    this.#width = width;
    this.#dpr = dpr;
  }

  /** Uploads the levels of a tile, with a row of bins for each column. Null: no GPU context. */
  createTile(bytes: Uint8Array, bins: number, cols: number): WebGLTexture | null {
    const gl = this.#gl;
    if (!gl || !this.available) return null;
    gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
    gl.pixelStorei(gl.UNPACK_ROW_LENGTH, bins);
    // The largest FFT has one bin more than the maximum texture size of some phones.
    const texture = createLevelTexture(gl, Math.min(bins, gl.getParameter(gl.MAX_TEXTURE_SIZE)), cols, bytes);
    gl.pixelStorei(gl.UNPACK_ROW_LENGTH, 0);
    return texture;
  }

  deleteTile(texture: WebGLTexture): void {
    // Textures of a lost context don't have to be deleted.
    if (!this.available || !this.#gl!.isTexture(texture)) return;
    this.#gl!.deleteTexture(texture);
    this.#gl!.deleteTexture(this.#rows.get(texture)?.texture ?? null);
    this.#rows.delete(texture);
  }

  draw(picture: SpectrogramPicture): void {
    const gl = this.#gl;
    const content = this.#content?.current;
    if (!gl || !content) return;
    const { width, height } = this.#canvas;
    const lanes = picture.lanes.map(({ top, bottom, tiles }) => {
      const bottomRow = Math.round(height - bottom * this.#dpr);
      return { bottomRow, rows: Math.max(0, Math.round(height - top * this.#dpr) - bottomRow), tiles };
    });
    this.#updateRows(content, picture, lanes);

    const { program, uniforms } = content.coloring;
    const { colors } = picture;
    gl.viewport(0, 0, width, height);
    gl.clearColor(0, 0, 0, 0);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.useProgram(program);
    this.#useColors(content.colors, colors);
    gl.uniform1i(uniforms.uColors, 1);
    gl.uniform2f(uniforms.uRange, ...picture.range);
    gl.uniform1f(uniforms.uFloor, spectrogramFloorDb);
    gl.clearColor(colors[0] / 255, colors[1] / 255, colors[2] / 255, 1);
    gl.enable(gl.SCISSOR_TEST);
    for (const { bottomRow, rows, tiles } of lanes) {
      if (rows === 0) continue;
      gl.viewport(0, bottomRow, width, rows);
      gl.scissor(0, bottomRow, width, rows);
      gl.clear(gl.COLOR_BUFFER_BIT);
      for (const { tex, x0, x1 } of tiles) {
        const [left, right] = [x0, x1].map(
          (frame) => (2 * (frame - picture.start)) / picture.framesPerPixel / this.#width - 1,
        );
        if (right < -1 || left > 1) continue;
        gl.bindTexture(gl.TEXTURE_2D, this.#rows.get(tex)!.texture);
        gl.uniform2f(uniforms.uX, left, right);
        gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
      }
    }
    gl.disable(gl.SCISSOR_TEST);
  }

  /** Releases the GPU context. */
  dispose(): void {
    this.#content?.dispose();
  }

  /** Resamples the visible tiles to pixel rows, unless they are cached for the same frequencies and height. */
  #updateRows(
    { rows: { program, uniforms }, rowsFramebuffer }: Content,
    { scale, nyquist }: SpectrogramPicture,
    lanes: readonly { rows: number; tiles: readonly PlacedTile[] }[],
  ): void {
    const gl = this.#gl!;
    const previous = this.#rows;
    this.#rows = new Map();
    gl.useProgram(program);
    gl.bindFramebuffer(gl.FRAMEBUFFER, rowsFramebuffer);
    gl.uniform1f(uniforms.uNyquist, nyquist);
    gl.uniform1i(uniforms.uLog, scale.log ? 1 : 0);
    gl.uniform2f(uniforms.uFrequencies, scale.lo, scale.hi);
    for (const { rows, tiles } of lanes) {
      const key = [scale.log, scale.lo, scale.hi, nyquist, rows].join();
      for (const { tex, bins, cols } of rows > 0 ? tiles : []) {
        // Several lanes can share a tile, since equal audio, such as silence, has equal keys.
        if (this.#rows.has(tex)) continue;
        const cached = previous.get(tex);
        if (cached?.key === key) {
          this.#rows.set(tex, cached);
          previous.delete(tex);
          continue;
        }
        const texture = createLevelTexture(gl, cols, rows, null);
        gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
        gl.viewport(0, 0, cols, rows);
        gl.uniform1f(uniforms.uBins, bins);
        gl.uniform1f(uniforms.uRows, rows);
        gl.bindTexture(gl.TEXTURE_2D, tex);
        gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
        this.#rows.set(tex, { texture, key });
      }
    }
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    for (const { texture } of previous.values()) gl.deleteTexture(texture);
  }

  #useColors(texture: WebGLTexture, colors: Uint8Array): void {
    const gl = this.#gl!;
    gl.activeTexture(gl.TEXTURE1);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    if (colors !== this.#uploadedColors) {
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 256, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, colors);
      this.#uploadedColors = colors;
    }
    gl.activeTexture(gl.TEXTURE0);
  }
}

function openContext(canvas: HTMLCanvasElement): WebGL2RenderingContext | null {
  try {
    return canvas.getContext('webgl2', { antialias: false, depth: false });
  } catch {
    return null;
  }
}

function createContent(gl: WebGL2RenderingContext): Content {
  const colors = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, colors);
  setSampling(gl);
  return {
    rows: createGlProgram(gl, rowsVertexShader, rowsFragmentShader),
    rowsFramebuffer: gl.createFramebuffer(),
    coloring: createGlProgram(gl, colorVertexShader, colorFragmentShader),
    colors,
  };
}

function createLevelTexture(
  gl: WebGL2RenderingContext,
  width: number,
  height: number,
  bytes: Uint8Array | null,
): WebGLTexture {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  setSampling(gl);
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, width, height, 0, gl.RED, gl.UNSIGNED_BYTE, bytes);
  return texture;
}

function setSampling(gl: WebGL2RenderingContext): void {
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR);
  }
  for (const edge of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
    gl.texParameteri(gl.TEXTURE_2D, edge, gl.CLAMP_TO_EDGE);
  }
}
