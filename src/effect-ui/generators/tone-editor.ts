/*
 * Builds the dialog body of the tone generator from controls bound to the dialog's values.
 * Controls write to the context, and its subscribers then update what depends on them: the End
 * tab, the frequency readouts, the level sliders and the waveform plot. The plot takes its samples
 * from the shared tone code, so it follows the same oscillator as the generated sound.
 */
import { readCssVar } from '../../core/ui/colors';
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { createPlot, drawPlotGrid, drawPlotLine } from '../../core/ui/plot/plot';
import type { ParamId } from '../../effects/params';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  enableWhen,
  fxColumns,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramHotNumber,
  paramOf,
  valueReadout,
  watchValues,
} from '../form/bound-controls';
import { createParamSlider } from '../form/param-slider';
import { type ToneValues, toneComponents, tones } from './definitions';
import { choosePlacement } from './fill-selection';
import { formatFrequency } from './format-frequency';
import { toneSpec } from './generate-channels';
import { toneCyclePreview } from './tone';

/** Any rate will do, since the plot shows cycles. */
const plotRate = 48000;

/** The controls of the tone generator: pitch with sweep, waveform and components. */
export const toneEditor = defineEffectEditor(tones, { dialogClass: 'fx-wide' }, (context) => {
  const start = paramControls(context, ['base', 'modulateBy', 'modFreq']);
  const end = paramControls(context, ['endBase', 'endModulateBy', 'endModFreq', 'sweepCurve']);
  const pitch = createTabs(
    [
      { label: 'Start', content: start },
      { label: 'End', content: end },
    ],
    { label: 'Sweep' },
  );
  // The index relies on End being the second tab in the list above.
  const endTab = pitch.querySelectorAll<HTMLButtonElement>('[role="tab"]')[1];
  // Without a sweep the end values have no effect. If End is open when the sweep is switched off,
  // Start is selected, so that no disabled tab stays on view.
  watchValues(context, ({ sweep }) => {
    endTab.disabled = !sweep;
    if (!sweep && pitch.selected() === 1) pitch.select(0);
  });
  const wave = fxGroup('Waveform', paramControls(context, ['waveform', 'symmetry']), createWavePlot(context));
  const output = fxGroup('Output', paramControls(context, ['volume', 'duration']), choosePlacement(context));
  const advanced = createDisclosure('Advanced', paramControls(context, ['startPhase', 'phaseOffset']), {
    prefs: context.app.prefs,
    key: 'gen.tones',
  });
  return buildElement(
    'div.tone-body',
    fxColumns([paramCheckbox(context, 'sweep'), pitch, wave], [buildComponents(context), output, advanced]),
  );
});

/**
 * Builds a table with one row per component. The frequency column is computed, not edited: a base
 * of 440 with a multiplier of 3 shows 1320 Hz, using the start pitch even when a sweep is on.
 */
function buildComponents(context: EffectDialogContext<ToneValues>): HTMLElement {
  const titles = ['On', 'Amplitude', 'Frequency', 'Multiplier'].map((title) => buildElement('span', title));
  const rows = toneComponents.map((n) => {
    const on = paramCheckbox(context, `on${n}`, { label: '' });
    // The visible label is blank because the column title stands in for it, so the input needs a
    // name of its own for screen readers.
    on.querySelector('input')!.setAttribute('aria-label', `Enable component ${n}`);
    return buildElement(
      'div.component',
      { role: 'group', 'aria-label': `Component ${n}` },
      on,
      enableWhen(context, createLevel(context, `amp${n}`), (values) => values[`on${n}`]),
      valueReadout(context, (values) => formatFrequency(values.base * values[`mul${n}`])),
      paramHotNumber(context, `mul${n}`),
    );
  });
  return fxGroup(
    'Frequency Components',
    buildElement('div.tone-components', buildElement('div.component.titles', titles), rows),
  );
}

/** A slider without a ruler, for a table row. */
function createLevel(context: EffectDialogContext<ToneValues>, id: ParamId<ToneValues>): HTMLElement {
  const param = paramOf(context, id, 'number');
  const level = createParamSlider(
    param,
    () => context.values,
    (_, value) => context.set(id, value),
  );
  // Keeps the slider in step when the value changes by other means than the slider itself.
  context.subscribe(level.show);
  return buildElement('div.level', level.slider, level.hot);
}

function createWavePlot(context: EffectDialogContext<ToneValues>): HTMLElement {
  const plot = createPlot('tone-wave', 'Waveform preview', (canvas, width, height) => {
    // The preview covers two cycles by default, so the vertical line in the middle separates them.
    drawPlotGrid(canvas, width, height, [width / 2], [height / 2]);
    // One point per pixel, but at least 64, which also keeps the divisor `points - 1` above zero
    // on a plot without width.
    const points = Math.max(64, Math.round(width));
    // The preview is scaled to a peak of 1, so volume and pitch leave the picture unchanged;
    // levels, multipliers, waveform and symmetry shape it.
    const samples = toneCyclePreview(toneSpec(context.values, plotRate), points);
    // Leaves 6 pixels free at the top and bottom: at a height of 100, a sample of 1 lies at 6 and
    // one of -1 at 94.
    const line = Array.from(samples, (sample, i): [number, number] => [
      (i / (points - 1)) * width,
      height / 2 - sample * (height / 2 - 6),
    ]);
    drawPlotLine(canvas, line, { color: readCssVar('--wave') });
  });
  context.subscribe(() => plot.redraw());
  return plot.el;
}
