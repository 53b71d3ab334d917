import { buildElement } from '../../core/ui/element';
import { defineEffectEditor } from '../editor';
import { enableWhen, paramControls } from '../form/bound-controls';

/** The channels are shifted by the effect itself, or by hand. */
export const phaseCorrectionEditor = defineEffectEditor({ hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    paramControls(context, ['globalShift']),
    enableWhen(
      context,
      paramControls(context, ['leftShift', 'rightShift']),
      ({ globalShift }) => !globalShift,
    ),
    paramControls(context, ['alignBands', 'centerPan', 'channel', 'resolution', 'analysisSize']),
  ),
);
