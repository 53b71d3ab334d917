/*
 * Makes editors for effects that share a spectrum view, a choice of frequency focus and an output
 * gain. The caller passes the effect and what differs: extra controls, the checkbox above the gain
 * and a condition for the gain. The result is a factory, so the controls are built only when it
 * gets a context.
 */
import { buildElement } from '../../core/ui/element';
import { createPathIcon } from '../../core/ui/path-icon';
import type { denoise } from '../../effects/catalogue/denoise';
import type { dereverb } from '../../effects/catalogue/dereverb';
import type { EffectDefinition } from '../../effects/definition';
import type { ParamId } from '../../effects/params';
import { defineEffectEditor, type EffectEditorFactory } from '../editor';
import { enableWhen, paramCheckbox, paramControls, paramFader, paramRadios } from '../form/bound-controls';
import { createSpectrumView } from '../graphs/playhead-spectrum';
import './focus.css';

/** The strength over frequency of each option, as an SVG path. */
const focusIcons = [
  'M3 12H21',
  'M3 7H9L14 17H21',
  'M3 17H6L10 7H14L18 17H21',
  'M3 17H10L15 7H21',
  'M3 7H6L10 17H14L18 7H21',
];

/** Defines an editor with a spectrum, for effects with a frequency focus. */
export function createFocusEditor<Values extends typeof denoise.defaults | typeof dereverb.defaults>(
  effect: EffectDefinition<Values>,
  extraIds: readonly ParamId<Values>[],
  toggleId: ParamId<Values>,
  hasGain: (values: Values) => boolean = () => true,
): EffectEditorFactory {
  // `hasGain` is checked against the current values and disables the fader where the gain has no
  // effect. By default the fader stays enabled.
  return defineEffectEditor(effect, { hides: true }, (context) =>
    buildElement(
      'div.focus-editor',
      createSpectrumView(context),
      buildElement(
        'div.fx-column',
        paramRadios(context, 'focus', { icons: Object.fromEntries(focusIcons.map(createFocusIcon)) }),
        paramControls(context, ['amount', ...extraIds]),
      ),
      buildElement(
        'div.output',
        paramCheckbox(context, toggleId),
        enableWhen(context, paramFader(context, 'gain', { label: 'Gain' }), hasGain),
      ),
    ),
  );
}

/**
 * Called by `map`, so `value` is the position in `focusIcons`. That order must match the values of
 * `focus`: the second path becomes the icon of option '1'.
 */
function createFocusIcon(path: string, value: number): [string, SVGSVGElement] {
  return [String(value), createPathIcon(path)];
}
