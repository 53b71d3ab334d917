import { WaveCanvasRenderer } from './wave-canvas';
import { WaveGlRenderer } from './wave-gl';
import type { WaveRenderer } from './wave-strip';

/**
 * Draws on the GPU where one can be had. When it was lost and has come back, the picture is gone and
 * `onRestore` has to draw it again.
 */
export function createWaveRenderer(canvas: HTMLCanvasElement, onRestore: () => void): WaveRenderer {
  const gl = canvas.getContext('webgl2', { antialias: false, depth: false });
  return gl ? new WaveGlRenderer(gl, onRestore) : new WaveCanvasRenderer(canvas);
}
