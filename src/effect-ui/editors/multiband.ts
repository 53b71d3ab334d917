import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { createLevelMeter } from '../../core/ui/controls/level-meter';
import { buildElement } from '../../core/ui/element';
import { createPlot } from '../../core/ui/plot/plot';
import { multibandCompressor } from '../../effects/catalogue/multiband-compressor';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxBar, paramHotNumber, watchValues } from '../form/bound-controls';
import { drawDbFrequencyGrid } from '../graphs/frequency-axis';
import { createFrequencyHandles } from '../graphs/frequency-handles';
import { logFrequencyScale } from '../graphs/graph-scales';
import { createPlayheadSpectrum, drawSpectrum } from '../graphs/playhead-spectrum';
import { LinkedDrag } from '../linked-drag';
import { linkedBandValues, type MultibandValues, multibandBandNames, multibandControls } from './band-links';
import './multiband.css';

const crossovers = [
  { id: 'xover1', name: 'Low' },
  { id: 'xover2', name: 'Mid' },
  { id: 'xover3', name: 'High' },
] as const;

/** The lowest level of the graph, in dB. */
const floor = -80;

/** A graph with level and gain reduction of each band, and the controls of the bands. */
export const createMultibandView = defineEffectEditor(multibandCompressor, {}, (context) => {
  const bands = multibandBandNames.map((band) => ({
    ...createBand(context, band),
    level: -120,
    reduction: 0,
  }));
  const spectrum = createPlayheadSpectrum(context, {
    onFrame: () => context.values.spectrum && plot.redraw(),
  });
  const scale = logFrequencyScale();
  const plot = createPlot('multiband-levels', 'Crossovers and band levels', (drawing, width, height) => {
    const { values } = context;
    const xOf = (frequency: number) => scale.toNormalized(frequency) * width;
    const yOf = drawDbFrequencyGrid(drawing, width, height, { bottom: floor });
    if (values.spectrum && spectrum.live()) {
      drawSpectrum(drawing, spectrum, xOf, yOf, { height, fill: readCssVar('--wave-dim') });
    }
    const edges = [20, ...crossovers.map(({ id }) => values[id]), 20_000].map(xOf);
    const anySolo = multibandBandNames.some(({ key }) => values[`${key}Solo`]);
    multibandBandNames.forEach(({ key, color }, index) => {
      const left = edges[index] + 1;
      const span = Math.max(0, edges[index + 1] - 1 - left);
      const { level, reduction } = bands[index];
      const isMuted = values[`${key}Bypass`] || (anySolo && !values[`${key}Solo`]);
      const top = yOf(clamp(level, floor, 0));
      drawing.fillStyle = color;
      drawing.globalAlpha = isMuted ? 0.15 : 0.35;
      drawing.fillRect(left, top, span, height - top);
      drawing.globalAlpha = 1;
      drawing.fillRect(left, yOf(values[`${key}Threshold`]) - 1, span, 2);
      if (reduction >= -0.1) return;
      drawing.fillStyle = readCssVar('--meter-red');
      drawing.fillRect(left, 0, span, Math.min(1, reduction / floor) * height);
    });
  });
  createFrequencyHandles(
    context,
    plot,
    crossovers.map(({ id, name }) => ({ id, label: `${name} crossover` })),
  );
  context.subscribe(plot.redraw);
  context.onReadout((readout) => {
    if (readout.length < 9) return;
    bands.forEach((band, index) => {
      band.level = readout[2 * index];
      band.reduction = readout[2 * index + 1];
      band.inputMeter.set(band.level);
      band.reductionMeter.set(band.reduction);
    });
    plot.redraw();
  });

  return buildElement(
    'div.multiband',
    plot.el,
    fxBar(
      buildElement('span.title', 'Crossover:'),
      ...crossovers.map(({ id, name }) =>
        buildElement('span.crossover', `${name}:`, paramHotNumber(context, id)),
      ),
    ),
    buildElement(
      'div.bands',
      bands.map(({ el }) => el),
    ),
  );
});

function createBand(
  context: EffectDialogContext<MultibandValues>,
  { key, name, color }: (typeof multibandBandNames)[number],
) {
  const drag = new LinkedDrag<MultibandValues>();
  const toggle = (action: 'Solo' | 'Bypass') => {
    const id = `${key}${action}` as const;
    const button = buildElement(
      'button.lit-button',
      {
        type: 'button',
        'aria-label': `${action} ${name}`,
        title: `${action} the ${name.toLowerCase()} band`,
        onclick: () => context.set(id, !context.values[id]),
      },
      action[0],
    );
    watchValues(context, (values) => {
      button.ariaPressed = String(values[id]);
    });
    return button;
  };
  const inputMeter = createLevelMeter({ label: 'In', vertical: true });
  const reductionMeter = createLevelMeter({ label: 'GR', kind: 'gr', vertical: true });
  const el = buildElement(
    'div.band',
    { role: 'group', 'aria-label': `${name} band`, style: { '--band-color': color } },
    buildElement('div.band-title', buildElement('span.name', name), toggle('Solo'), toggle('Bypass')),
    buildElement(
      'div.band-controls',
      multibandControls.map((control) => {
        const set = (id: string, value: unknown) => {
          const start = drag.startValues(id, context.values);
          const changes = linkedBandValues(start, key, control, Number(value));
          for (const change of changes) context.set(...change);
          drag.setResult(context.values);
        };
        const label = `${name} ${control.toLowerCase()}`;
        return [
          buildElement(
            'span',
            { 'aria-hidden': 'true' },
            control === 'Threshold' ? 'Thresh:' : `${control}:`,
          ),
          paramHotNumber(context, `${key}${control}`, { label, set }),
        ];
      }),
    ),
    buildElement('div.band-meters', inputMeter.el, reductionMeter.el),
  );
  return { el, inputMeter, reductionMeter };
}
