/*
 * Lays out the noise reduction dialog: a bar for the noise print, the threshold graph with its
 * legend and display settings, and the parameters. The display settings live in one view object
 * that the graph shares and the selects change in place, so each change is followed by a refresh.
 * A new noise print reaches the graph through the document's change event instead. Without a
 * document the controls are still built, with those that need one disabled.
 */
import { stripExtension } from '../../core/file-names';
import { pluralize } from '../../core/pluralize';
import { buildButton } from '../../core/ui/button';
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { noiseReduction } from '../../effects/catalogue/noise-reduction';
import { parseNoisePrint, serializeNoisePrint } from '../../effects/noise-print';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxBar, paramControls } from '../form/bound-controls';
import './noise-reduction.css';
import { formatSeconds } from '../seconds-text';
import { createReferenceBar } from './reference-bar';
import { createThresholdCurveGraph, type ThresholdView } from './threshold-curve';

/** The noise print, and the threshold curve drawn over it. */
export const createNoiseReductionEditor = defineEffectEditor(
  noiseReduction,
  { hides: true, dialogClass: 'fx-wide' },
  (context) => {
    const { app, doc } = context;
    // Only the scale is restored from the preferences, and any stored value other than 'log' means
    // linear. The channel starts at the first one each time the editor is built.
    const view: ThresholdView = { logarithmic: app.prefs.get('nrGraphScale') === 'log', channel: 0 };
    const graph = createThresholdCurveGraph(context, view);
    if (doc) {
      // Other kinds of change are ignored. Passing the result of on to onClose ties the listener
      // to the life of the dialog.
      context.onClose(doc.on('change', ({ kind }) => kind === 'noisePrint' && graph.refresh()));
    }
    const scale = createSelect({
      value: view.logarithmic ? 'log' : 'linear',
      options: [
        { value: 'linear', label: 'Linear' },
        { value: 'log', label: 'Logarithmic' },
      ],
      label: 'Frequency scale',
      onChange(value) {
        app.prefs.set('nrGraphScale', value);
        view.logarithmic = value === 'log';
        graph.refresh();
      },
    });
    // The option values are channel indices, taken from the positions in the list of names: Left
    // is 0 and Right is 1. Two channels are assumed without a document.
    const channel = createSelect({
      options: channelNames(doc?.channelCount ?? 2).map((label, value) => ({ value, label })),
      label: 'Channel shown',
      onChange(value) {
        view.channel = Number(value);
        graph.refresh();
      },
    });
    return buildElement(
      'div.fx-column',
      createPrintBar(context),
      graph.el,
      fxBar(
        buildElement('span.threshold-legend.print', 'Noise print'),
        buildElement('span.threshold-legend', 'Threshold (drag to adjust)'),
      ),
      fxBar(
        buildElement('span.field', 'Scale:', scale),
        buildElement('span.field', 'Channel:', channel),
        buildButton('Select Entire File', () => doc!.setSelection(0, doc!.length), {
          title: 'Select the whole file to process it all',
          disabled: !doc,
        }),
        buildElement('span.spacer'),
        buildIconButton('rotate-ccw', 'Reset the threshold curve', {
          // The clone keeps the shared default curve separate from the edited one, so a change
          // made in place to the values cannot alter the default.
          onclick: () => context.set('curve', structuredClone(noiseReduction.defaults.curve)),
        }),
      ),
      paramControls(context, ['reduction', 'reduceBy', 'noiseOnly']),
      createDisclosure(
        'Advanced',
        paramControls(context, ['decay', 'smoothing', 'precision', 'transition', 'fftSize']),
        { prefs: app.prefs, key: 'noiseReduction' },
      ),
    );
  },
);

/**
 * Counts above 2 are numbered from 1, so 6 channels give Channel 1 to Channel 6 for the indices 0
 * to 5.
 */
function channelNames(count: number): string[] {
  if (count === 1) return ['Mono'];
  if (count === 2) return ['Left', 'Right'];
  return Array.from({ length: count }, (_, i) => `Channel ${i + 1}`);
}

/**
 * Supplies the parts of the reference bar that are specific to noise prints. After a load, the bar
 * emits a change of this kind, which also refreshes the threshold graph.
 */
function createPrintBar(context: EffectDialogContext): HTMLElement {
  return createReferenceBar(context, {
    kind: 'noisePrint',
    capture: {
      command: 'fx.captureNoisePrint',
      label: 'Capture Noise Print',
      title: 'Use the current selection (noise only) as the noise print',
    },
    save: {
      label: 'Save the noise print to a file',
      // Needs a print to exist, which holds because the bar disables its save button without one.
      // A document named take.wav gives "take noise print.json".
      file({ name, noisePrint }) {
        const text = JSON.stringify(serializeNoisePrint(noisePrint!));
        return {
          data: new Blob([text], { type: 'application/json' }),
          name: `${stripExtension(name) || 'noise'} noise print.json`,
        };
      },
    },
    load: {
      label: 'Load a noise print from a file',
      accept: '.json,application/json',
      // The assignment comes after reading and parsing, so a file that makes either of them throw
      // leaves the previous print in place. The bar emits the change event once this has finished.
      async read(file, doc) {
        doc.noisePrint = parseNoisePrint(await file.text());
      },
      done: 'Noise print loaded',
      failure: 'Could not load a noise print from that file.',
    },
    status(doc) {
      const print = doc?.noisePrint;
      if (!print) return 'Noise print: none';
      return `Noise print: ${formatSeconds(print.seconds)} s, ${pluralize(print.channels.length, 'channel')}, FFT ${print.fftSize}`;
    },
  });
}
