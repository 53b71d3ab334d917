import { displayEditors, type EffectEditorFactory, effectEditors } from '../editor';
import { createSpectrumView } from '../graphs/playhead-spectrum';
import { analogDelayEditor } from './analog-delay';
import { createDeesserView } from './deesser';
import { delayEditor } from './delay';
import { createDynamicsCurveEditor } from './dynamics-processing';
import { createEchoEditor } from './echo';
import { flangerEditor } from './flanger';
import { createGraphicEqEditor } from './graphic-eq';
import { createLoudnessMeterView } from './loudness-meter';
import { createMultibandView } from './multiband';
import { createNormalizeEditor } from './normalize';
import { parametricEqEditor } from './parametric-eq';
import { createScientificFilterView } from './scientific-filter';

/** What each effect has in its dialog above its sliders, or in their place. */
const editors: Readonly<Record<string, EffectEditorFactory>> = {
  adaptiveNoiseReduction: (context) => createSpectrumView(context),
  delay: delayEditor,
  flanger: flangerEditor,
  echo: createEchoEditor,
  analogDelay: analogDelayEditor,
  graphicEq10: createGraphicEqEditor(),
  graphicEq20: createGraphicEqEditor('fx-wide'),
  graphicEq30: createGraphicEqEditor('fx-wide'),
  parametricEq: parametricEqEditor,
  normalize: createNormalizeEditor,
};

/** The same for effects that ask for an editor by name. */
const displays: readonly (readonly [Parameters<typeof displayEditors.set>[0], EffectEditorFactory])[] = [
  ['dynamicsProcessing', createDynamicsCurveEditor()],
  ['deesser', createDeesserView],
  ['multiband', createMultibandView],
  ['scientific', createScientificFilterView],
  ['loudness', createLoudnessMeterView],
];

/** Gives effects their editors. */
export function registerEffectEditors(): void {
  for (const [id, editor] of Object.entries(editors)) effectEditors.set(id, editor);
  for (const [display, editor] of displays) displayEditors.set(display, editor);
}
