/*
 * Builds the two tabs, the level faders and the advanced section that replace the standard form of
 * the centre extractor. The controls are bound to the dialog's context, so they need no state of
 * their own here. Manual settings for the target and for the frequency range become usable only
 * when the matching choice is Custom. A text line under them shows the band that results from the
 * current values.
 */
import { createDisclosure } from '../../core/ui/controls/disclosure';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { centerChannelExtractor, extractorBand } from '../../effects/catalogue/center-channel-extractor';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  enableWhen,
  fxBeside,
  fxFaders,
  fxGroup,
  paramControls,
  paramFader,
  valueReadout,
} from '../form/bound-controls';
import { formatFrequencyText } from '../graphs/frequency-axis';

/** The index of the option Custom in both choices. */
const custom = 4;

/** The definition of the centre, and the levels of centre and sides. */
export const createCenterExtractorEditor = defineEffectEditor(
  centerChannelExtractor,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    buildElement(
      'div.fx-column',
      fxBeside(
        createTabs(
          [
            { label: 'Extraction', content: createExtraction(context) },
            {
              label: 'Discrimination',
              content: paramControls(context, ['bleed', 'phaseDisc', 'ampDisc', 'decay']),
            },
          ],
          { label: 'Center Channel Extractor settings' },
        ),
        fxGroup(
          'Levels',
          fxFaders(
            paramFader(context, 'centerLevel', { label: 'Center' }),
            paramFader(context, 'sideLevel', { label: 'Sides' }),
          ),
        ),
      ),
      createDisclosure('Advanced', paramControls(context, ['fftSize']), {
        prefs: context.app.prefs,
        key: 'centerChannelExtractor',
      }),
    ),
);

function createExtraction(context: EffectDialogContext<typeof centerChannelExtractor.defaults>): HTMLElement {
  // Without a document, as in a session's rack, the band is calculated for 48 kHz.
  const rate = context.doc?.sampleRate ?? 48_000;
  return buildElement(
    'div.fx-column',
    paramControls(context, ['target'], { labels: { target: 'Extract' } }),
    enableWhen(
      context,
      paramControls(context, ['phaseAngle', 'pan', 'delay']),
      ({ target }) => target === custom,
    ),
    paramControls(context, ['range']),
    enableWhen(
      context,
      paramControls(context, ['lowFreq', 'highFreq'], { labels: { lowFreq: 'Start', highFreq: 'End' } }),
      ({ range }) => range === custom,
    ),
    valueReadout(
      context,
      (values) => {
        // The band comes from the effect's own function, so the text also holds for choices other
        // than Custom, when the two frequency fields are disabled.
        const [low, high] = extractorBand(values, rate);
        // The centre is the geometric mean: 100 to 10,000 Hz gives 1000 Hz. A lower edge of 0
        // would make it 0, so at least 20 Hz counts here; the width still uses the real edge.
        const center = Math.sqrt(Math.max(20, low) * high);
        const [from, to, middle, width] = [low, high, center, high - low].map(formatFrequencyText);
        return `Band ${from} to ${to}: centre ${middle}, width ${width}`;
      },
      'note',
    ),
  );
}
