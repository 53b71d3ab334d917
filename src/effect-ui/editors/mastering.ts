import { buildElement } from '../../core/ui/element';
import { mastering } from '../../effects/catalogue/mastering';
import type { ParamId } from '../../effects/params';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  fxColumns,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramHotNumber,
  paramRadios,
} from '../form/bound-controls';
import { createResponseGraphEditor } from '../graphs/response-editor';
import './mastering.css';

type Values = typeof mastering.defaults;

/** The bands of the equalizer. Each key is the prefix of its parameter ids. */
export const masteringBands = [
  { key: 'lowShelf', name: 'Low Shelf' },
  { key: 'peak', name: 'Peak' },
  { key: 'highShelf', name: 'High Shelf' },
] as const;

const createEqualizerCurve = createResponseGraphEditor(mastering, {
  label: 'Mastering equalizer curve',
  span: [-18, 18],
  handles: (values) =>
    masteringBands.map(({ key, name }) => ({
      label: name,
      freq: values[`${key}Freq`],
      gain: values[`${key}Gain`],
      q: values[`${key}Q`],
      enabled: values[`${key}On`],
      ids: { freq: `${key}Freq`, gain: `${key}Gain`, q: `${key}Q` },
    })),
});

/** The equalizer, and the amounts of all other stages. */
export const createMasteringEditor = defineEffectEditor(
  mastering,
  { hides: true, dialogClass: 'fx-wide' },
  (context) => {
    const amount = (title: string, id: ParamId<Values>, ...before: HTMLElement[]) =>
      fxGroup(title, ...before, paramControls(context, [id], { labels: { [id]: 'Amount' } }));
    return fxColumns(fxGroup('Equalizer', createEqualizerCurve(context), createBandTable(context)), [
      amount('Reverb', 'reverb'),
      amount('Exciter', 'exciter', paramRadios(context, 'exciterMode', { label: null })),
      amount('Widener', 'width'),
      amount('Loudness Maximizer', 'loudness'),
      amount('Output Gain', 'output'),
    ]);
  },
);

function createBandTable(context: EffectDialogContext<Values>): HTMLElement {
  const columns = [
    { suffix: 'Freq', label: 'Frequency' },
    { suffix: 'Gain', label: 'Gain' },
    { suffix: 'Q', label: 'Q' },
  ] as const;
  return buildElement(
    'div.mastering-bands',
    buildElement('span'),
    columns.map(({ label }) => buildElement('span.name', { 'aria-hidden': 'true' }, label)),
    masteringBands.map(({ key, name }) => [
      paramCheckbox(context, `${key}On`, { label: name }),
      columns.map(({ suffix }) => paramHotNumber(context, `${key}${suffix}`)),
    ]),
  );
}
