import { buildElement } from '../../core/ui/element';
import { createPathIcon } from '../../core/ui/path-icon';
import { defineEffectEditor, type EffectEditorFactory } from '../editor';
import {
  enableWhen,
  fxBeside,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramFader,
  paramRadios,
} from '../form/bound-controls';
import { createSpectrumView } from '../graphs/playhead-spectrum';

/** How strongly each choice works from the lows to the highs. */
const focusIcons = [
  'M3 12H21',
  'M3 7H9L14 17H21',
  'M3 17H6L10 7H14L18 17H21',
  'M3 17H10L15 7H21',
  'M3 7H6L10 17H14L18 7H21',
];

/** The spectrum over the controls of an effect that can work on some frequencies more than on others. */
export function createFocusEditor(extraIds: readonly string[], toggleId: string): EffectEditorFactory {
  return defineEffectEditor({ hides: true }, (context) => {
    const fader = paramFader(context, 'gain', { label: 'Gain' });
    return fxBeside(
      buildElement(
        'div.fx-column',
        createSpectrumView(context),
        paramRadios(context, 'focus', { icons: Object.fromEntries(focusIcons.map(createFocusIcon)) }),
        paramControls(context, ['amount', ...extraIds]),
      ),
      fxGroup(
        '',
        paramCheckbox(context, toggleId),
        enableWhen(context, fader, ({ autoGain }) => !autoGain),
      ),
    );
  });
}

function createFocusIcon(path: string, value: number): [string, SVGSVGElement] {
  return [String(value), createPathIcon(path)];
}
