/*
 * Builds the flanger dialog. `rate` can be set in two places of the same group, by its own control
 * and by the tempo field, which both work on the one value in the context.
 */
import { buildElement } from '../../core/ui/element';
import { flanger } from '../../effects/catalogue/flanger';
import { defineEffectEditor } from '../editor';
import { fxGroup, paramControls } from '../form/bound-controls';
import { createTempoSyncField } from './tempo-sync';

export const flangerEditor = defineEffectEditor(flanger, { hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    fxGroup(
      'Characteristics',
      paramControls(context, ['initialDelay', 'finalDelay', 'phasing', 'feedback', 'rate']),
      createTempoSyncField(context, 'rate'),
    ),
    fxGroup('Mode', paramControls(context, ['inverted', 'special', 'sinusoidal'])),
    paramControls(context, ['mix', 'gain']),
  ),
);
