/*
 * Builds the dialog for stretching and pitch shifting, where the new duration and the stretch in
 * percent are two views of one value. Only the stretch is stored: the duration field converts to
 * it on input and is converted back whenever the values change. The speed lock is likewise a view
 * of the algorithm, and choosing varispeed by either route disables the pitch controls and shows
 * the pitch that results from the speed.
 */
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createHotNumber, type HotNumber } from '../../core/ui/controls/hot-number';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  buildParamRow,
  enableWhen,
  fxGroup,
  paramControls,
  paramOf,
  showWhen,
  valueReadout,
  watchValues,
} from '../form/bound-controls';
import { formatDurationText, parseDurationText } from './durations';
import './stretch-pitch.css';

type Values = typeof stretchPitch.defaults;

/** The algorithm that changes pitch and speed together, like a tape. */
const varispeed = 2;

/** The new duration as a time or in percent, and the pitch shift. */
export const createStretchPitchEditor = defineEffectEditor(stretchPitch, { hides: true }, (context) => {
  const { doc, range } = context;
  // The length of the selection in seconds, or 0 without a document or range. The duration field
  // uses 0 as the sign that there is nothing to stretch.
  const seconds = doc && range ? (range[1] - range[0]) / doc.sampleRate : 0;
  const current = seconds > 0 ? formatDurationText(seconds) : 'No audio selected';
  return buildElement(
    'div.fx-column',
    paramControls(context, ['algorithm', 'precision']),
    fxGroup(
      'Duration',
      buildParamRow('Current Duration', buildElement('span.duration', current)),
      buildParamRow('New Duration', buildElement('span', createDurationField(context, seconds))),
    ),
    fxGroup(
      'Stretch and Pitch',
      createSpeedLock(context),
      paramControls(context, ['stretch']),
      enableWhen(
        context,
        paramControls(context, ['semitones', 'cents'], { labels: { semitones: 'Pitch Shift' } }),
        ({ algorithm }) => algorithm !== varispeed,
      ),
      showWhen(
        context,
        valueReadout(
          context,
          ({ stretch }) =>
            `The pitch follows the speed: ${(12 * Math.log2(100 / stretch)).toFixed(2)} semitones`,
          'note',
        ),
        ({ algorithm }) => algorithm === varispeed,
      ),
    ),
    createDisclosure('Advanced', paramControls(context, ['lockChannels', 'formants']), {
      prefs: context.app.prefs,
      key: 'stretchPitch',
    }),
  );
});

/** Creates a field that sets the stretch from the new duration. */
function createDurationField(context: EffectDialogContext<Values>, seconds: number): HotNumber {
  const { min, max } = paramOf(context, 'stretch', 'number');
  const stretched = (percent: number) => (seconds * percent) / 100;
  // The inverse of stretched: for a selection of 10 s, 15 s gives 150 percent. It divides by the
  // length, so it must not run when that is 0.
  const set = (duration: number) => context.set('stretch', (duration / seconds) * 100);
  const field = createHotNumber({
    value: stretched(context.values.stretch),
    min: stretched(min),
    max: stretched(max),
    step: 0.001,
    pixelsPerStep: 0.02,
    label: 'New duration',
    format: formatDurationText,
    parse: parseDurationText,
    onInput: set,
    onChange: set,
  });
  field.classList.add('duration');
  // Keeps the user from entering a duration when there is no length to divide by.
  field.disabled = seconds === 0;
  // Follows changes from elsewhere, such as the stretch slider, so both controls agree.
  context.subscribe((values) => field.setValue(stretched(values.stretch)));
  return field;
}

/** Creates a switch for varispeed, which restores the previous algorithm when it is turned off. */
function createSpeedLock(context: EffectDialogContext<Values>): HTMLElement {
  // Used if the editor opens with varispeed already chosen, when there is no earlier algorithm to
  // return to.
  let lastAlgorithm = 0;
  const { el, box } = buildCheckBox('Lock Stretch and Pitch (Resample)', false);
  box.addEventListener('change', () => context.set('algorithm', box.checked ? varispeed : lastAlgorithm));
  watchValues(context, ({ algorithm }) => {
    box.checked = algorithm === varispeed;
    // Varispeed itself is never remembered, or turning the lock off would select it again.
    // Choosing another algorithm in the list also updates what the lock returns to.
    if (!box.checked) lastAlgorithm = algorithm;
  });
  return el;
}
