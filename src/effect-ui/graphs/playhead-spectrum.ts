import { minLogFrequency } from '../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotLabel, drawPlotLine, drawPlotNotice } from '../../core/ui/plot/plot';
import { loadDsp, type SpectrumAnalyzer } from '../../engine/dsp';
import type { EffectDialogContext } from '../editor';
import { drawFrequencyGrid, frequencyGridTicks } from './frequency-axis';
import { logFrequencyScale } from './graph-scales';
import './graphs.css';

/** The current spectrum of the dialog's audio at the playhead. */
export interface PlayheadSpectrum {
  /** The levels of the size / 2 + 1 bins in dB. Bin k is at k * rate / size Hz. */
  readonly levels: Float32Array;
  readonly rate: number;
  readonly size: number;
  /** Whether audio is playing. */
  live(): boolean;
}

const minLevelDb = -120;
/** The maximum decrease of a level per display frame, in dB. */
const releaseDb = 1.5;

/** Measures the input of the effect during playback, once per display frame. */
export function createPlayheadSpectrum(
  context: EffectDialogContext,
  { size = 4096, onFrame }: { size?: number; onFrame?(): void } = {},
): PlayheadSpectrum {
  const { app, doc } = context;
  const levels = new Float32Array(size / 2 + 1).fill(minLevelDb);
  const channel = new Float32Array(size);
  const mix = new Float32Array(size);
  let analyzer: SpectrumAnalyzer | undefined;
  let closed = false;
  let frame = 0;
  const live = () => doc !== null && app.engine.playing;

  const measure = () => {
    frame = requestAnimationFrame(measure);
    if (!analyzer) return;
    const channels = doc!.state.channels.slice(0, 2);
    const start = Math.max(0, Math.round(app.engine.position) - size);
    mix.fill(0);
    for (const samples of channels) {
      samples.read(start, channel);
      for (let i = 0; i < size; i++) mix[i] += channel[i] / channels.length;
    }
    const current = analyzer.frame(mix);
    for (let k = 0; k < levels.length; k++)
      levels[k] = Math.max(minLevelDb, current[k], levels[k] - releaseDb);
    onFrame?.();
  };
  const prepare = async () => {
    // Playback reports a missing DSP module. It is loaded again with the next playback.
    const dsp = await loadDsp().catch(() => null);
    if (dsp && !closed) analyzer ??= dsp.analyzer(size);
  };
  const updatePlayback = () => {
    cancelAnimationFrame(frame);
    if (live()) {
      if (!analyzer) void prepare();
      frame = requestAnimationFrame(measure);
    } else {
      levels.fill(minLevelDb);
      onFrame?.();
    }
  };

  context.onClose(app.on('transport', updatePlayback));
  context.onClose(() => {
    closed = true;
    cancelAnimationFrame(frame);
    analyzer?.free();
  });
  void prepare();
  if (live()) updatePlayback();
  return { levels, rate: doc?.sampleRate ?? 48_000, size, live };
}

/** Draws a spectrum as a line, or as an area if there is a fill colour. */
export function drawSpectrum(
  drawing: CanvasRenderingContext2D,
  { levels, rate, size }: PlayheadSpectrum,
  xOf: (frequency: number) => number,
  yOf: (level: number) => number,
  { height, fill }: { height: number; fill?: string },
): void {
  const first = Math.max(1, Math.ceil((minLogFrequency * size) / rate));
  const points = Array.from(levels.subarray(first), (level, i) => {
    const y = Math.min(height, Math.max(0, yOf(level)));
    return [xOf(((first + i) * rate) / size), y] as const;
  });
  if (!fill) {
    drawPlotLine(drawing, points, { width: 1.5, animated: true });
    return;
  }
  drawing.beginPath();
  drawing.moveTo(points[0][0], height);
  for (const [x, y] of points) drawing.lineTo(x, y);
  drawing.lineTo(points[points.length - 1][0], height);
  drawing.fillStyle = fill;
  drawing.fill();
}

const levelLines = [-20, -40, -60, -80];

/** Creates a graph of the spectrum from 20 Hz to half the sample rate. */
export function createSpectrumView(
  context: EffectDialogContext,
  { label = 'Spectrum at the playhead', size }: { label?: string; size?: number } = {},
): HTMLElement {
  const spectrum = createPlayheadSpectrum(context, { size, onFrame: () => plot.redraw() });
  const top = spectrum.rate / 2;
  const scale = logFrequencyScale(top);
  const lines = frequencyGridTicks(top);
  const plot = createPlot('spectrum-view', label, (drawing, width, height) => {
    const xOf = (frequency: number) => scale.toNormalized(frequency) * width;
    const yOf = (level: number) => 4 + (-level / 100) * (height - 18);
    drawFrequencyGrid(drawing, width, height, lines, xOf, levelLines.map(yOf));
    for (const level of levelLines) drawPlotLabel(drawing, `${level}`, 3, yOf(level) + 2);
    if (spectrum.live()) {
      drawSpectrum(drawing, spectrum, xOf, yOf, { height });
    } else {
      drawPlotNotice(drawing, 'Press Preview to see the spectrum of the audio');
    }
  });
  return plot.el;
}
