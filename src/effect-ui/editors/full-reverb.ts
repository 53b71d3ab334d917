/*
 * Builds the reverb dialog: two tabs, for the room and for the coloration, beside the output
 * levels, which stay in view on either tab. All parts work on the same context, so the room text
 * and the coloration graph follow the controls. The decay is an exception: it takes over the
 * estimate from the room size only when the button is pressed.
 */
import { buildButton } from '../../core/ui/button';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { announce } from '../../core/ui/toast';
import { fullReverb } from '../../effects/catalogue/full-reverb';
import { estimateDecay, roomDimensions } from '../../effects/room';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  fxBar,
  fxBeside,
  fxFaders,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramFader,
  valueReadout,
} from '../form/bound-controls';
import { createResponseGraphEditor } from '../graphs/response-editor';

type Values = typeof fullReverb.defaults;

/**
 * The keys are prefixes of parameter names, and `as const` keeps them literal so that `mid` with
 * `Freq` is checked as `midFreq`. A renamed parameter has to be renamed here too.
 */
const bands = [
  { label: 'Low shelf', key: 'lowShelf' },
  { label: 'Mid band', key: 'mid' },
  { label: 'High shelf', key: 'highShelf' },
] as const;

const colorationGraph = createResponseGraphEditor(fullReverb, {
  label: 'Reverb coloration curve',
  span: [-15, 15],
  step: 5,
  // Each handle carries the current values and, in `ids`, the parameters that they belong to. Only
  // the mid band has a Q, so both shelves leave it undefined in both places.
  handles: (values) =>
    bands.map(({ label, key }) => ({
      label,
      freq: values[`${key}Freq`],
      gain: values[`${key}Gain`],
      q: key === 'mid' ? values.midQ : undefined,
      ids: { freq: `${key}Freq`, gain: `${key}Gain`, q: key === 'mid' ? 'midQ' : undefined },
    })),
});

/** The settings of the room and its coloration, and the output levels. */
export const createFullReverbEditor = defineEffectEditor(
  fullReverb,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    fxBeside(
      createTabs(
        [
          { label: 'Reverb Settings', content: createRoomSettings(context) },
          { label: 'Coloration', content: createColoration(context) },
        ],
        { label: 'Full Reverb settings' },
      ),
      fxGroup(
        'Output Level',
        fxFaders(
          paramFader(context, 'dry', { label: 'Dry' }),
          paramFader(context, 'reverb', { label: 'Reverb' }),
          paramFader(context, 'early', { label: 'Early' }),
        ),
        paramCheckbox(context, 'includeDirect'),
        paramCheckbox(context, 'sumInputs'),
      ),
    ),
);

function createRoomSettings(context: EffectDialogContext<Values>): HTMLElement {
  return buildElement(
    'div.fx-column',
    fxGroup('Reverberation', paramControls(context, ['decay', 'preDelay', 'diffusion', 'perception'])),
    fxGroup(
      'Early Reflections',
      paramControls(context, ['roomSize', 'dimension', 'location', 'hpCut']),
      fxBar(
        valueReadout(
          context,
          ({ roomSize, dimension }) => {
            // One decimal is enough for the note. The order of the sides must match the width,
            // depth and height named in the text.
            const sides = roomDimensions(roomSize, dimension).map((side) => side.toFixed(1));
            return `Room: ${sides.join(' x ')} m (width x depth x height)`;
          },
          'note',
        ),
        buildElement('span.spacer'),
        buildButton(
          'Set Decay From Room Size',
          () => {
            // Read at the click, so that the estimate uses the settings of that moment.
            const { roomSize, dimension, perception } = context.values;
            context.set('decay', estimateDecay(roomSize, dimension, perception));
            // Reads the decay back from the context, so the message gives the value that is now
            // set and not the raw estimate.
            announce(`Decay ${context.values.decay} ms`);
          },
          { title: 'Set the decay time from the room size and perception' },
        ),
      ),
    ),
  );
}

function createColoration(context: EffectDialogContext<Values>): HTMLElement {
  // The graph and the controls below it edit the same seven parameters, so a band can be dragged
  // or typed.
  return buildElement(
    'div.fx-column',
    colorationGraph(context),
    paramControls(context, [
      'lowShelfFreq',
      'lowShelfGain',
      'midFreq',
      'midGain',
      'midQ',
      'highShelfFreq',
      'highShelfGain',
    ]),
  );
}
