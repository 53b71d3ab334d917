/*
 * Builds the dialog body for the noise effect, with a live plot of the power spectral density. The
 * controls edit the values of the dialog context, and a change there makes the plot compute a new
 * spectrum if the colour or intensity differs. The drawing callback reads the latest spectrum from
 * a variable it shares with the update function. It can therefore run before the DSP module has
 * loaded, and then draws just the grid and labels.
 */
import { readCssVar } from '../../core/ui/colors';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import { buildElement } from '../../core/ui/element';
import { createPlot, drawPlotGrid, drawPlotLine } from '../../core/ui/plot/plot';
import { loadDsp } from '../../engine/dsp';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { enableWhen, fxGroup, paramControls, showWhen } from '../form/bound-controls';
import { type NoiseValues, noise } from './definitions';
import { choosePlacement } from './fill-selection';
import { generatorRate } from './generator-settings';
import { type NoiseSpectrum, noiseSpectrum } from './noise';

/** The range of the plot, in dB. */
const rangeDb = 80;
const labelHeight = 14;

/** The controls of the noise generator, with a plot of the spectrum. */
export const noiseEditor = defineEffectEditor(noise, {}, (context) =>
  buildElement(
    'div.noise-body',
    paramControls(context, ['color', 'style']),
    showWhen(context, paramControls(context, ['delay']), ({ style }) => style === 'spatial'),
    fxGroup('Power Spectral Density', createSpectrumPlot(context)),
    enableWhen(context, paramControls(context, ['intensity']), ({ color }) => color !== 'white'),
    paramControls(context, ['dcOffset', 'volume', 'duration']),
    choosePlacement(context),
  ),
);

function createSpectrumPlot(context: EffectDialogContext<NoiseValues>): HTMLElement {
  const rate = generatorRate(context.app);
  let spectrum: NoiseSpectrum | null = null;
  // Colour and intensity of the latest request. It lets changes of other settings pass without
  // work, and shows after a wait whether a request is outdated.
  let shownKey = '';
  const plot = createPlot(
    'noise-spectrum',
    'Power spectral density of the noise',
    (canvas, width, height) => {
      // Logarithmic scale from 20 Hz at the left edge to half the sample rate at the right. At 48
      // kHz, 1000 Hz is at ln(50) / ln(1200) = 0.55 of the width.
      const x = (frequency: number) => (width * Math.log(frequency / 20)) / Math.log(rate / 2 / 20);
      // 0 dB is 4 units below the top and -80 dB is at height - 14, where the frequency labels
      // begin. Lower levels stop at the bottom edge.
      const y = (level: number) => Math.min(height, 4 + (-level / rangeDb) * (height - 18));
      const frequencies = [50, 100, 200, 500, 1000, 2000, 5000, 10000, 20000].filter((f) => f < rate / 2);
      const levels = [-20, -40, -60];
      drawPlotGrid(canvas, width, height, frequencies.map(x), levels.map(y));
      if (spectrum) {
        const line = Array.from(spectrum.freqs, (frequency, i): [number, number] => [
          x(frequency),
          y(spectrum!.db[i]),
        ]);
        // The filled area is closed through both bottom corners. The curve is stroked separately,
        // so the sides and the bottom get no outline.
        canvas.beginPath();
        canvas.moveTo(0, height);
        for (const [pointX, pointY] of line) canvas.lineTo(pointX, pointY);
        canvas.lineTo(width, height);
        canvas.fillStyle = readCssVar('--wave-dim');
        canvas.fill();
        drawPlotLine(canvas, line, { width: 1.5 });
      }
      for (const [frequency, label] of [
        [100, '100'],
        [1000, '1k'],
        [10000, '10k'],
      ] as const) {
        drawLabel(canvas, label, x(frequency) + 3, height - labelHeight);
      }
      for (const level of levels) drawLabel(canvas, `${level} dB`, 4, y(level) + 2);
    },
  );
  const update = async () => {
    const { color, intensity } = context.values;
    const key = `${color} ${intensity}`;
    if (key === shownKey) return;
    shownKey = key;
    const dsp = await loadDsp();
    // The colour or intensity changed during the wait, and the call for the newer values draws its
    // own result.
    if (key !== shownKey) return;
    // The setting is in percent, while the synthesizer takes a share from 0 to 1.
    spectrum = noiseSpectrum(dsp, { color, intensity: intensity / 100, rate });
    plot.redraw();
  };
  context.subscribe(() => void update());
  void update();
  return plot.el;
}

/** Draws a label that is legible on the filled curve. */
function drawLabel(canvas: CanvasRenderingContext2D, text: string, x: number, y: number): void {
  canvas.font = canvasLabelFont;
  canvas.fillStyle = readCssVar('--text');
  canvas.textBaseline = 'top';
  canvas.fillText(text, x, y);
}
