import type { EffectDefinition } from '../definition';
import { adaptiveNoiseReduction } from './adaptive-noise-reduction';
import { amplify } from './amplify';
import { analogDelay } from './analog-delay';
import { autoClickRemover } from './auto-click-remover';
import { autoPhaseCorrection } from './auto-phase-correction';
import { automaticPitchCorrection } from './automatic-pitch-correction';
import { centerChannelExtractor } from './center-channel-extractor';
import { channelMixer } from './channel-mixer';
import { chorus } from './chorus';
import { chorusFlanger } from './chorus-flanger';
import { clickPopEliminator, declicker } from './click-repair';
import { convolutionReverb, surroundReverb } from './convolution-reverb';
import { dcOffset } from './dc-offset';
import { declipper } from './declipper';
import { deesser } from './deesser';
import { dehummer } from './dehummer';
import { delay } from './delay';
import { denoise } from './denoise';
import { dereverb } from './dereverb';
import { distortion } from './distortion';
import { dopplerShifter } from './doppler-shifter';
import { dynamics } from './dynamics';
import { dynamicsProcessing } from './dynamics-processing';
import { echo } from './echo';
import { fftFilter } from './fft-filter';
import { flanger } from './flanger';
import { fullReverb } from './full-reverb';
import { graphicEq10, graphicEq20, graphicEq30 } from './graphic-eq';
import { graphicPhaseShifter } from './graphic-phase-shifter';
import { guitarSuite } from './guitar-suite';
import { hardLimiter } from './hard-limiter';
import { hissReduction } from './hiss-reduction';
import { fadeEnvelope, gainEnvelope } from './level-envelopes';
import { loudnessMaximizer } from './loudness-maximizer';
import { loudnessMeter } from './loudness-meter';
import { manualPitchCorrection } from './manual-pitch-correction';
import { mastering } from './mastering';
import { multibandCompressor } from './multiband-compressor';
import { noiseReduction } from './noise-reduction';
import { normalize } from './normalize';
import { notchFilter } from './notch-filter';
import { parametricEq } from './parametric-eq';
import { phaser } from './phaser';
import { pitchBender } from './pitch-bender';
import { pitchShifter } from './pitch-shifter';
import { reverb } from './reverb';
import { scientificFilter } from './scientific-filter';
import { deleteSilence, markAudio } from './silence';
import { singleBandCompressor } from './single-band-compressor';
import { soundRemover } from './sound-remover';
import { speechVolumeLeveler } from './speech-volume-leveler';
import { stereoExpander } from './stereo-expander';
import { stretchPitch } from './stretch-pitch';
import { studioReverb } from './studio-reverb';
import { tubeCompressor } from './tube-compressor';
import { vocalEnhancer } from './vocal-enhancer';

/** All effects, in the default order of lists. */
export const catalogue: readonly EffectDefinition[] = [
  amplify,
  parametricEq,
  graphicEq10,
  graphicEq20,
  graphicEq30,
  notchFilter,
  scientificFilter,
  fftFilter,
  hardLimiter,
  singleBandCompressor,
  dynamics,
  dynamicsProcessing,
  multibandCompressor,
  tubeCompressor,
  deesser,
  speechVolumeLeveler,
  channelMixer,
  loudnessMaximizer,
  dcOffset,
  normalize,
  fadeEnvelope,
  gainEnvelope,
  delay,
  echo,
  analogDelay,
  chorus,
  flanger,
  phaser,
  chorusFlanger,
  studioReverb,
  reverb,
  fullReverb,
  convolutionReverb,
  surroundReverb,
  distortion,
  guitarSuite,
  vocalEnhancer,
  mastering,
  loudnessMeter,
  dopplerShifter,
  deleteSilence,
  markAudio,
  stereoExpander,
  centerChannelExtractor,
  graphicPhaseShifter,
  pitchShifter,
  automaticPitchCorrection,
  stretchPitch,
  pitchBender,
  manualPitchCorrection,
  dehummer,
  hissReduction,
  denoise,
  dereverb,
  adaptiveNoiseReduction,
  noiseReduction,
  autoClickRemover,
  autoPhaseCorrection,
  soundRemover,
  declicker,
  clickPopEliminator,
  declipper,
];
