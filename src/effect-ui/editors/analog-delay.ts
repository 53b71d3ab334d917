import { buildElement } from '../../core/ui/element';
import { defineEffectEditor } from '../editor';
import { paramControls } from '../form/bound-controls';
import { createDelayTimeUnits } from './delay-time-units';

export const analogDelayEditor = defineEffectEditor({ hides: true }, (context) => {
  const units = createDelayTimeUnits(context);
  return buildElement(
    'div.fx-column',
    paramControls(context, ['mode', 'dry', 'wet']),
    units.rows(['delay']),
    paramControls(context, ['feedback', 'trash', 'spread', 'lowCut', 'highCut']),
    units.select,
  );
});
