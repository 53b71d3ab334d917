import { buildElement } from '../../core/ui/element';
import { vocalEnhancer } from '../../effects/catalogue/vocal-enhancer';
import { defineEffectEditor } from '../editor';
import { paramControls, paramRadios } from '../form/bound-controls';

export const vocalEnhancerEditor = defineEffectEditor(vocalEnhancer, { hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    paramRadios(context, 'mode', { label: null }),
    paramControls(context, ['amount']),
  ),
);
