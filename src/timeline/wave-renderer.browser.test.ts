import { beforeEach, describe, expect, test, vi } from 'vitest';
import { SampleChannel } from '../audio/samples';
import { GpuCanvas } from './gpu-canvas';
import { WaveCanvasRenderer } from './wave-canvas';
import { createWaveRenderer } from './wave-renderer';
import type { WaveRenderer, WaveStrip } from './wave-strip';

const width = 60;
const height = 40;
const strip = {
  start: 0,
  framesPerPixel: 100,
  left: 0,
  right: width,
  top: 0,
  bottom: height,
  amp: 1,
  color: '#ff0000',
};

/** The painted part of a pixel column: its first and last row with more than half the opacity. */
function paintedRows(canvas: HTMLCanvasElement, x: number): [first: number, last: number] | null {
  const copy = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!;
  copy.drawImage(canvas, 0, 0);
  const { data } = copy.getImageData(x, 0, 1, canvas.height);
  const rows = Array.from({ length: canvas.height }, (_, y) => y).filter((y) => data[y * 4 + 3] > 127);
  return rows.length > 0 ? [rows[0], rows.at(-1)!] : null;
}

describe.each([
  ['on the GPU', (canvas: HTMLCanvasElement) => createWaveRenderer(canvas, () => {})],
  ['without a GPU', (canvas: HTMLCanvasElement) => new WaveCanvasRenderer(canvas)],
])('a waveform drawn %s', (_, createRenderer) => {
  let canvas: HTMLCanvasElement;
  let renderer: WaveRenderer;

  beforeEach(() => {
    canvas = document.createElement('canvas');
    renderer = createRenderer(canvas);
    renderer.resize(width, height, 1);
    return () => renderer.dispose();
  });

  function draw(samples: Float32Array, options: Partial<WaveStrip> = {}): void {
    renderer.clear();
    renderer.draw({ ...strip, channel: SampleChannel.fromSamples(samples), ...options });
  }

  test('fills its strip at full scale, also beyond it, and scales with the vertical zoom', () => {
    const samples = new Float32Array(6000).map((_, i) => (i % 2 ? 0.5 : -0.5));
    draw(samples);
    expect(paintedRows(canvas, 5)).toEqual([10, 29]);
    draw(samples, { amp: 2 });
    expect(paintedRows(canvas, 5)).toEqual([0, 39]);
    draw(samples, { amp: 10, top: 10, bottom: 20 });
    expect(paintedRows(canvas, 5)).toEqual([10, 19]);
  });

  test('is one pixel high in silence, at any place of the strip', () => {
    for (const bottom of [height, height - 1]) {
      draw(new Float32Array(6000), { bottom });
      for (const x of [0, 30, 59])
        expect(paintedRows(canvas, x)).toEqual([20 - (height - bottom), 20 - (height - bottom)]);
    }
  });

  test('is empty before and after the audio', () => {
    draw(new Float32Array(2000), { start: -1000 });
    expect([9, 10, 29, 30].map((x) => paintedRows(canvas, x) !== null)).toEqual([false, true, true, false]);
    draw(new Float32Array(0));
    expect(paintedRows(canvas, 0)).toBeNull();
  });

  test.each([100, 0.2])('stays within its edges, at %d frames per pixel', (framesPerPixel) => {
    const step = new Float32Array(8000).map((_, i) => (i < 10 * framesPerPixel ? 0.5 : -0.5));
    const painted = () => {
      const columns = Array.from({ length: width }, (_, x) => x).filter((x) => paintedRows(canvas, x));
      return [columns[0], columns.at(-1)];
    };
    const isHigh = (x: number) => paintedRows(canvas, x)![0] < height / 2;
    draw(step, { framesPerPixel, left: 20, right: 40 });
    expect([...painted(), isHigh(23), isHigh(33)]).toEqual([20, 39, true, false]);
    draw(step, { framesPerPixel, left: -5, right: 1e9 });
    expect([...painted(), isHigh(0), isHigh(8)]).toEqual([0, 59, true, false]);
    draw(step, { framesPerPixel, left: 70, right: 90 });
    expect(painted()).toEqual([undefined, undefined]);
  });

  test('is one connected line where a column holds few samples', () => {
    const square = new Float32Array(200).map((_, i) => (i % 20 < 10 ? 0.9 : -0.9));
    for (const framesPerPixel of [1.01, 1, 0.2]) {
      draw(square, { framesPerPixel });
      const edge = Array.from(
        { length: Math.ceil(1 / framesPerPixel) + 2 },
        (_, i) => i + 9 / framesPerPixel - 1,
      );
      const rows = edge.map((x) => paintedRows(canvas, Math.floor(x))).filter((painted) => painted !== null);
      expect(Math.min(...rows.map(([first]) => first))).toBeLessThan(5);
      expect(Math.max(...rows.map(([, last]) => last))).toBeGreaterThan(34);
    }
  });
});

test('samples get dots once they are six pixels apart', () => {
  const canvas = document.createElement('canvas');
  const renderer = createWaveRenderer(canvas, () => {});
  renderer.resize(width, height, 1);
  const thickness = (pixelsPerSample: number) => {
    renderer.clear();
    const channel = SampleChannel.fromSamples(new Float32Array(40));
    renderer.draw({ ...strip, channel, framesPerPixel: 1 / pixelsPerSample, start: -0.5 / pixelsPerSample });
    const [first, last] = paintedRows(canvas, Math.round(pixelsPerSample * 3))!;
    return last - first + 1;
  };
  expect(thickness(6)).toBeGreaterThan(thickness(5.9));
  renderer.dispose();
});

test('a lost GPU context causes no error, and the waveform can be drawn again when it is restored', async () => {
  const canvas = document.createElement('canvas');
  const onRestore = vi.fn();
  const renderer = createWaveRenderer(canvas, onRestore);
  renderer.resize(width, height, 1);
  const draw = () => {
    renderer.clear();
    renderer.draw({ ...strip, channel: SampleChannel.silence(6000) });
  };
  const gpu = canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!;
  const lost = new Promise((resolve) => canvas.addEventListener('webglcontextlost', resolve));
  gpu.loseContext();
  draw();
  await lost;
  draw();
  expect(canvas.style.visibility).toBe('hidden');
  const restored = () => {
    gpu.restoreContext();
    return onRestore.mock.calls.length;
  };
  await expect.poll(restored).toBe(1);
  expect(canvas.style.visibility).toBe('');
  draw();
  expect(paintedRows(canvas, 30)).toEqual([20, 20]);
  renderer.dispose();
});

test('a GPU context that is not restored is replaced by another canvas', async () => {
  const redraw = vi.fn();
  const picture = new GpuCanvas('', createWaveRenderer, redraw);
  picture.open();
  const canvas = picture.el.querySelector('canvas')!;
  const lost = new Promise((resolve) => canvas.addEventListener('webglcontextlost', resolve));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!.loseContext();
  await lost;
  vi.runAllTimers();
  vi.useRealTimers();
  expect(redraw).toHaveBeenCalledOnce();
  picture.open();
  expect(picture.el.querySelector('canvas')).not.toBe(canvas);
  picture.release();
});
