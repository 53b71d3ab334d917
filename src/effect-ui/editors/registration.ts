import { displayEditors, type EffectEditorFactory, registerEffectEditor } from '../editor';
import { createSpectrumView } from '../graphs/playhead-spectrum';
import { analogDelayEditor } from './analog-delay';
import { createDeesserView } from './deesser';
import { dehummerEditor } from './dehummer';
import { delayEditor } from './delay';
import { createDynamicsCurveEditor } from './dynamics-processing';
import { createEchoEditor } from './echo';
import { flangerEditor } from './flanger';
import { createFocusEditor } from './focus';
import { createGraphicEqEditor } from './graphic-eq';
import { createHissReductionEditor } from './hiss-reduction';
import { createLoudnessMeterView } from './loudness-meter';
import { createMultibandView } from './multiband';
import { createNoiseReductionEditor } from './noise-reduction';
import { createNormalizeEditor } from './normalize';
import { parametricEqEditor } from './parametric-eq';
import { phaseCorrectionEditor } from './phase-correction';
import { createScientificFilterView } from './scientific-filter';
import { createSoundRemoverEditor } from './sound-remover';

/** What each effect has in its dialog above its sliders, or in their place. */
const editors: Readonly<Record<string, EffectEditorFactory>> = {
  dehummer: dehummerEditor,
  autoPhaseCorrection: phaseCorrectionEditor,
  denoise: createFocusEditor([], 'noiseOnly'),
  dereverb: createFocusEditor(['decay'], 'autoGain'),
  hissReduction: createHissReductionEditor,
  soundRemover: createSoundRemoverEditor,
  noiseReduction: createNoiseReductionEditor,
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
  for (const [id, editor] of Object.entries(editors)) registerEffectEditor(id, editor);
  for (const [display, editor] of displays) displayEditors.set(display, editor);
}
