/*
 * Ties effects to the factories that build their editors. One table is keyed by effect id and the
 * other by the display name an effect asks for, and registerEffectEditors copies both into the
 * registries of ../editor. Importing the module already runs the factory makers that are called
 * inside the table, such as those for denoise, dereverb and the graphic equalizers, while the
 * plain references are only stored. Nothing is registered until registerEffectEditors runs, so
 * that call has to come before an editor is looked up.
 */
import { denoise } from '../../effects/catalogue/denoise';
import { dereverb } from '../../effects/catalogue/dereverb';
import { displayEditors, type EffectEditorFactory, registerEffectEditor } from '../editor';
import { createSpectrumView } from '../graphs/playhead-spectrum';
import { analogDelayEditor } from './analog-delay';
import { createCenterExtractorEditor } from './center-extractor';
import { convolutionReverbEditor } from './convolution-reverb';
import { createDeesserView } from './deesser';
import { dehummerEditor } from './dehummer';
import { delayEditor } from './delay';
import { createDistortionEditor } from './distortion';
import { createDopplerEditor } from './doppler';
import { createDynamicsCurveEditor } from './dynamics-processing';
import { createEchoEditor } from './echo';
import { flangerEditor } from './flanger';
import { createFocusEditor } from './focus';
import { createFullReverbEditor } from './full-reverb';
import { createGraphicEqEditor } from './graphic-eq';
import { createGuitarSuiteEditor } from './guitar-suite';
import { createHissReductionEditor } from './hiss-reduction';
import { createLoudnessMeterView } from './loudness-meter';
import { createMasteringEditor } from './mastering';
import { createMultibandView } from './multiband';
import { createNoiseReductionEditor } from './noise-reduction';
import { createNormalizeEditor } from './normalize';
import { parametricEqEditor } from './parametric-eq';
import { phaseCorrectionEditor } from './phase-correction';
import { createPhaseShifterEditor } from './phase-shifter';
import { createPitchBenderEditor } from './pitch-bender';
import { createPitchCorrectionEditor } from './pitch-correction';
import { createPitchShifterEditor } from './pitch-shifter';
import { createScientificFilterView } from './scientific-filter';
import { createSoundRemoverEditor } from './sound-remover';
import { createStretchPitchEditor } from './stretch-pitch';
import { createSurroundReverbEditor } from './surround-reverb';
import { vocalEnhancerEditor } from './vocal-enhancer';

/** What each effect has in its dialog above its sliders, or in their place. */
const editors: Readonly<Record<string, EffectEditorFactory>> = {
  dehummer: dehummerEditor,
  autoPhaseCorrection: phaseCorrectionEditor,
  denoise: createFocusEditor(denoise, [], 'noiseOnly'),
  dereverb: createFocusEditor(dereverb, ['decay'], 'autoGain'),
  hissReduction: createHissReductionEditor,
  soundRemover: createSoundRemoverEditor,
  noiseReduction: createNoiseReductionEditor,
  // The arrow passes on the context alone, so anything else a caller might hand to the factory
  // does not reach createSpectrumView as an argument.
  adaptiveNoiseReduction: (context) => createSpectrumView(context),
  mastering: createMasteringEditor,
  dopplerShifter: createDopplerEditor,
  vocalEnhancer: vocalEnhancerEditor,
  guitarSuite: createGuitarSuiteEditor,
  distortion: createDistortionEditor,
  centerChannelExtractor: createCenterExtractorEditor,
  graphicPhaseShifter: createPhaseShifterEditor,
  stretchPitch: createStretchPitchEditor,
  pitchShifter: createPitchShifterEditor,
  pitchBender: createPitchBenderEditor,
  automaticPitchCorrection: createPitchCorrectionEditor,
  fullReverb: createFullReverbEditor,
  convolutionReverb: convolutionReverbEditor,
  surroundReverb: createSurroundReverbEditor,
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
  ['dynamicsProcessing', createDynamicsCurveEditor],
  ['deesser', createDeesserView],
  ['multiband', createMultibandView],
  ['scientific', createScientificFilterView],
  ['loudness', createLoudnessMeterView],
];

/** Gives effects their editors. */
export function registerEffectEditors(): void {
  // The keys of this table are plain strings to the compiler, so a misspelled or renamed effect id
  // still compiles and leaves that effect without its entry. Keep the keys equal to the ids of the
  // effects.
  for (const [id, editor] of Object.entries(editors)) registerEffectEditor(id, editor);
  // Here the compiler does check the names, because the table takes its key type from
  // displayEditors.set. The names are display names and not effect ids, so several effects can ask
  // for the same one.
  for (const [display, editor] of displays) displayEditors.set(display, editor);
}
