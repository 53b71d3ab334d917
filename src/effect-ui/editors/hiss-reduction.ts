import { buildButton } from '../../core/ui/button';
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';
import { hissReduction } from '../../effects/catalogue/hiss-reduction';
import { noiseFloorCurve } from '../../effects/noise-floor';
import { measureNoisePrint } from '../../effects/noise-print';
import { loadDsp } from '../../engine/dsp';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxBar, paramControls, paramOf, watchValues } from '../form/bound-controls';
import { formatSeconds } from '../seconds-text';
import { createNoiseFloorGraph } from './noise-floor-graph';
import { runWithButton } from './task-button';

/** Longer captures would not improve the estimate. */
const maxCaptureSeconds = 30;

/** The captured noise floor, and the settings of the reduction. */
export const createHissReductionEditor = defineEffectEditor(hissReduction, { hides: true }, (context) => {
  const { app, doc } = context;
  let channel = 0;
  const graph = createNoiseFloorGraph(context, () => channel);

  const capture = buildButton(
    'Capture Noise Floor',
    () => runWithButton(app, capture, () => captureNoiseFloor(context), 'Could not capture the noise floor.'),
    { title: 'Measure the noise floor from the current selection (hiss only)', disabled: !doc },
  );
  const reset = buildIconButton('rotate-ccw', 'Track the noise floor automatically', {
    title: 'Forget the captured floor and track it automatically',
    onclick() {
      context.set('floorLeft', []);
      context.set('floorRight', []);
    },
  });
  const status = buildElement('span.note', { role: 'status' });
  const scale = createSelect({
    options: paramOf(context, 'floorScale', 'choice').options,
    label: 'Graph scale',
    onChange: (value) => context.set('floorScale', Number(value)),
  });
  const channels = createSelect({
    options: ['Left', 'Right'].map((label, value) => ({ value, label })),
    label: 'Channel shown',
    onChange(value) {
      channel = Number(value);
      graph.refresh();
    },
  });
  watchValues(context, ({ floorLeft, floorRight, floorScale }) => {
    const captured = [floorLeft, floorRight].some((floor) => floor.length > 0);
    status.textContent = captured
      ? 'Using the captured noise floor'
      : 'Tracking the noise floor automatically';
    reset.disabled = !captured;
    scale.value = String(floorScale);
  });

  return buildElement(
    'div.fx-column',
    fxBar(capture, status),
    graph.el,
    fxBar(
      buildElement('span.field', 'Scale:', scale),
      doc && doc.channelCount > 1 && buildElement('span.field', 'Channel:', channels),
      buildElement('span.spacer'),
      reset,
    ),
    paramControls(context, ['noiseFloor', 'reduceBy', 'hissOnly']),
    createDisclosure('Advanced', paramControls(context, ['decay', 'precision', 'transition', 'fftSize']), {
      prefs: app.prefs,
      key: 'hissReduction',
    }),
  );
});

/** Measures the noise floor in the document's selection, and applies it. */
export async function captureNoiseFloor(
  context: EffectDialogContext<typeof hissReduction.defaults>,
): Promise<void> {
  const { app, doc } = context;
  if (!doc) return;
  const { sampleRate, state } = doc;
  const [start, end] = doc.editRange();
  const captured = Math.min(end, start + Math.round(maxCaptureSeconds * sampleRate));
  const channels = state.channels.slice(0, 2).map((channel) => channel.slice(start, captured));
  const print = await measureNoisePrint(await loadDsp(), channels, sampleRate);
  const [left, right = left] = print.channels.map((powers) =>
    noiseFloorCurve(powers, print.fftSize, print.rate),
  );
  context.set('floorLeft', left);
  context.set('floorRight', right);
  announce(`Noise floor captured from ${formatSeconds(print.seconds)} s of audio`);
  if (captured < end) app.notify('Only the first 30 s of the selection were used for the noise floor.');
}
