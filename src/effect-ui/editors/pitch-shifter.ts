/*
 * Builds the pitch shifter dialog, where the interval can be set as semitones and cents or as a
 * frequency ratio. The ratio is not stored: its field writes semitones and cents, and is updated
 * from them whenever the values change. The automatic splice setting switches between two groups
 * of controls, enabling precision and formants when on, and splice and overlap when off.
 */
import { clamp } from '../../core/numbers';
import { createHotNumber, type HotNumber } from '../../core/ui/controls/hot-number';
import { buildElement } from '../../core/ui/element';
import { pitchShifter } from '../../effects/catalogue/pitch-shifter';
import { pitchFftSize, pitchRatio } from '../../effects/pitch';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  buildParamRow,
  enableWhen,
  fxBeside,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramRadios,
  showWhen,
  valueReadout,
} from '../form/bound-controls';

/** The interval in semitones or as a ratio, and the settings of the algorithm. */
export const createPitchShifterEditor = defineEffectEditor(pitchShifter, { hides: true }, (context) => {
  const rate = context.doc?.sampleRate ?? 48_000;
  const isAutomatic = ({ autoSplice }: typeof context.values) => autoSplice;
  const precision = fxGroup(
    'Precision',
    enableWhen(
      context,
      paramRadios(context, 'precision', { label: null, className: 'stacked' }),
      isAutomatic,
    ),
  );
  const settings = fxGroup(
    'Pitch Settings',
    enableWhen(context, paramControls(context, ['splice', 'overlap']), (values) => !isAutomatic(values)),
    paramCheckbox(context, 'autoSplice'),
    showWhen(
      context,
      valueReadout(
        context,
        (values) => {
          const size = pitchFftSize(values.precision, rate);
          return `Spectral frames of ${size} samples (${(rate / size).toFixed(1)} per second), 75 % overlap`;
        },
        'note',
      ),
      isAutomatic,
    ),
    enableWhen(context, paramCheckbox(context, 'formants'), isAutomatic),
  );
  return buildElement(
    'div.fx-column',
    fxGroup(
      'Pitch Transpose',
      paramControls(context, ['semitones', 'cents']),
      buildParamRow('Ratio', createPitchRatioField(context)),
    ),
    fxBeside(precision, settings, { wide: settings }),
  );
});

/** Creates a field that sets semitones and cents from a frequency ratio. */
export function createPitchRatioField(context: EffectDialogContext<typeof pitchShifter.defaults>): HotNumber {
  const current = () => pitchRatio(context.values.semitones, context.values.cents);
  const set = (ratio: number) => {
    // Ratios from 0.25 to 4 span -2400 to 2400 cents. The fallback turns NaN and negative zero
    // into a plain 0.
    const total = Math.round(1200 * Math.log2(clamp(ratio, 0.25, 4))) || 0;
    // Rounding to the nearest semitone leaves at most 50 cents either way. A ratio of 1.5 gives
    // 702 cents, so 7 semitones and 2 cents; 1.48 gives 679, so 7 semitones and -21 cents.
    const semitones = clamp(Math.round(total / 100), -24, 24);
    context.set('semitones', semitones);
    context.set('cents', clamp(total - 100 * semitones, -100, 100));
  };
  const field = createHotNumber({
    value: current(),
    min: 0.25,
    max: 4,
    step: 0.0001,
    pixelsPerStep: 0.02,
    defaultValue: 1,
    label: 'Ratio',
    parts: (ratio) => [ratio.toFixed(4), ''],
    onInput: set,
    onChange: set,
  });
  // Also follows changes made with the semitone and cent controls. After an entry, the field takes
  // the ratio of the rounded cents.
  context.subscribe(() => field.setValue(current()));
  return field;
}
