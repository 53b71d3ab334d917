import { denoise } from '../effects/catalogue/denoise';
import { dereverb } from '../effects/catalogue/dereverb';
import { hardLimiter } from '../effects/catalogue/hard-limiter';
import { loudnessMaximizer } from '../effects/catalogue/loudness-maximizer';
import { singleBandCompressor } from '../effects/catalogue/single-band-compressor';
import { tubeCompressor } from '../effects/catalogue/tube-compressor';
import type { EffectDefinition } from '../effects/definition';
import type { EffectEditorFactory } from './editor';
import { analogDelayEditor } from './editors/analog-delay';
import { createCenterExtractorEditor } from './editors/center-extractor';
import { convolutionReverbEditor } from './editors/convolution-reverb';
import { createDeesserView } from './editors/deesser';
import { dehummerEditor } from './editors/dehummer';
import { delayEditor } from './editors/delay';
import { createDistortionEditor } from './editors/distortion';
import { createDopplerEditor } from './editors/doppler';
import { createDynamicsCurveEditor } from './editors/dynamics-processing';
import { createEchoEditor } from './editors/echo';
import { flangerEditor } from './editors/flanger';
import { createFocusEditor } from './editors/focus';
import { createFullReverbEditor } from './editors/full-reverb';
import { createGraphicEqEditor } from './editors/graphic-eq';
import { createGuitarSuiteEditor } from './editors/guitar-suite';
import { createHissReductionEditor } from './editors/hiss-reduction';
import { createLoudnessMeterView } from './editors/loudness-meter';
import { createMasteringEditor } from './editors/mastering';
import { createMultibandView } from './editors/multiband';
import { createNoiseReductionEditor } from './editors/noise-reduction';
import { createNormalizeEditor } from './editors/normalize';
import { parametricEqEditor } from './editors/parametric-eq';
import { phaseCorrectionEditor } from './editors/phase-correction';
import { createPhaseShifterEditor } from './editors/phase-shifter';
import { createPitchBenderEditor } from './editors/pitch-bender';
import { createPitchCorrectionEditor } from './editors/pitch-correction';
import { createPitchShifterEditor } from './editors/pitch-shifter';
import { createScientificFilterView } from './editors/scientific-filter';
import { createSoundRemoverEditor } from './editors/sound-remover';
import { createStretchPitchEditor } from './editors/stretch-pitch';
import { createSurroundReverbEditor } from './editors/surround-reverb';
import { vocalEnhancerEditor } from './editors/vocal-enhancer';
import { eqCurveEditor } from './graphs/eq-curve';
import { createSpectrumView } from './graphs/playhead-spectrum';
import { transferViewEditor } from './graphs/transfer-view';

/** The editors of effects, shown above their sliders or in place of them. */
const editors: Readonly<Record<string, EffectEditorFactory>> = {
  dehummer: dehummerEditor,
  autoPhaseCorrection: phaseCorrectionEditor,
  denoise: createFocusEditor(denoise, [], 'noiseOnly'),
  dereverb: createFocusEditor(dereverb, ['decay'], 'autoGain', ({ autoGain }) => !autoGain),
  hissReduction: createHissReductionEditor,
  soundRemover: createSoundRemoverEditor,
  noiseReduction: createNoiseReductionEditor,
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
  notchFilter: eqCurveEditor(),
  scientificFilter: createScientificFilterView,
  deesser: createDeesserView,
  dynamicsProcessing: createDynamicsCurveEditor,
  multibandCompressor: createMultibandView,
  loudnessMeter: createLoudnessMeterView,
  hardLimiter: transferViewEditor(hardLimiter, 'ceiling', 'Ceiling'),
  loudnessMaximizer: transferViewEditor(loudnessMaximizer, 'ceiling', 'Ceiling'),
  singleBandCompressor: transferViewEditor(singleBandCompressor, 'threshold', 'Threshold'),
  tubeCompressor: transferViewEditor(tubeCompressor, 'threshold', 'Threshold'),
};

/** Returns the editor of an effect, or null if its sliders are enough. */
export function chooseEffectEditor({ id }: EffectDefinition): EffectEditorFactory | null {
  return editors[id] ?? null;
}
