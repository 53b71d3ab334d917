import { buildElement } from '../../core/ui/element';
import { autoPhaseCorrection } from '../../effects/catalogue/auto-phase-correction';
import { defineEffectEditor } from '../editor';
import { enableWhen, paramControls } from '../form/bound-controls';

/** Automatic or manual time shifts of the channels. */
export const phaseCorrectionEditor = defineEffectEditor(autoPhaseCorrection, { hides: true }, (context) =>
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
