/*
 * Builds the guitar dialog in two columns, with a group for each stage and one for the output.
 * Each stage goes through `createStage`, which ties its controls to its bypass. Two stages add a
 * condition of their own inside that: frequency and resonance also need a filter type other than
 * 0, and the amplifier amount needs a cabinet other than 0.
 */
import { guitarSuite } from '../../effects/catalogue/guitar-suite';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { enableWhen, fxColumns, fxGroup, paramCheckbox, paramControls } from '../form/bound-controls';

/** The stages from the pedals to the cabinet. Each can be bypassed. */
export const createGuitarSuiteEditor = defineEffectEditor(
  guitarSuite,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    fxColumns(
      [
        createStage(
          context,
          'Compressor',
          'compBypass',
          paramControls(context, ['compressor'], { labels: { compressor: 'Amount' } }),
        ),
        createStage(
          context,
          'Filter',
          'filterBypass',
          paramControls(context, ['filterType'], { labels: { filterType: 'Type' } }),
          enableWhen(
            context,
            paramControls(context, ['filterFreq', 'resonance']),
            ({ filterType }) => filterType !== 0,
          ),
        ),
      ],
      [
        createStage(
          context,
          'Distortion',
          'distBypass',
          paramControls(context, ['distType', 'distAmount'], {
            labels: { distType: 'Type', distAmount: 'Amount' },
          }),
        ),
        createStage(
          context,
          'Amplifier',
          'ampBypass',
          paramControls(context, ['amp'], { labels: { amp: 'Cabinet' } }),
          enableWhen(
            context,
            paramControls(context, ['ampAmount'], { labels: { ampAmount: 'Amount' } }),
            ({ amp }) => amp !== 0,
          ),
        ),
        fxGroup('Output', paramControls(context, ['mix', 'output'])),
      ],
    ),
);

function createStage(
  context: EffectDialogContext<typeof guitarSuite.defaults>,
  title: string,
  bypassId: 'compBypass' | 'filterBypass' | 'distBypass' | 'ampBypass',
  ...content: HTMLElement[]
): HTMLElement {
  // The checkbox stands outside the part that is disabled, since a bypassed stage could not be
  // switched on again otherwise. The untitled inner group gathers the content into the one element
  // that `enableWhen` acts on.
  return fxGroup(
    title,
    enableWhen(context, fxGroup('', ...content), (values) => !values[bypassId]),
    paramCheckbox(context, bypassId, { label: 'Bypass' }),
  );
}
