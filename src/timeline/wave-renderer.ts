import { WaveCanvasRenderer } from './wave-canvas';
import { WaveGlRenderer } from './wave-gl';
import type { WaveRenderer } from './wave-strip';

/**
 * Creates a renderer for the GPU, or for Canvas 2D if there is none. `onRestore` must redraw: it is called when a lost
 * GPU context is restored, without its image.
 */
export function createWaveRenderer(canvas: HTMLCanvasElement, onRestore: () => void): WaveRenderer {
  const gl = canvas.getContext('webgl2', { antialias: false, depth: false });
  return gl ? new WaveGlRenderer(gl, onRestore) : new WaveCanvasRenderer(canvas);
}
