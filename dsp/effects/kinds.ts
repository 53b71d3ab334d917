import { AdaptiveNoiseReduction } from './adaptive-noise-reduction';
import { Amplify } from './amplify';
import { AnalogDelay } from './analog-delay';
import { CenterExtractor } from './center-extractor';
import { ChannelMixer } from './channel-mixer';
import { Chorus } from './chorus';
import { ChorusFlanger } from './chorus-flanger';
import { ClickRemover } from './click-remover';
import { ConvolutionReverb } from './convolution-reverb';
import { DeEsser } from './deesser';
import { DeHummer } from './dehummer';
import { Delay } from './delay';
import { DeNoise } from './denoise';
import { DeReverb } from './dereverb';
import { Distortion } from './distortion';
import { Dynamics } from './dynamics';
import { DynamicsProcessing } from './dynamics-processing';
import { Echo } from './echo';
import { Effect } from './effect';
import { FftFilter } from './fft-filter';
import { Flanger } from './flanger';
import { FullReverb } from './full-reverb';
import { GraphicEq } from './graphic-eq';
import { GuitarSuite } from './guitar-suite';
import { HardLimiter } from './hard-limiter';
import { HissReduction } from './hiss-reduction';
import { LoudnessMaximizer } from './loudness-maximizer';
import { LoudnessMeter } from './loudness-meter';
import { Mastering } from './mastering';
import { MultibandCompressor } from './multiband-compressor';
import { NoiseReduction } from './noise-reduction';
import { NotchFilter } from './notch-filter';
import { ParametricEq } from './parametric-eq';
import { PhaseCorrection } from './phase-correction';
import { PhaseShifter } from './phase-shifter';
import { Phaser } from './phaser';
import { PitchCorrection } from './pitch-correction';
import { PitchShifter } from './pitch-shifter';
import { Reverb } from './reverb';
import { ScientificFilter } from './scientific-filter';
import { SingleBandCompressor } from './single-band-compressor';
import { SpeechLeveler } from './speech-leveler';
import { StereoExpander } from './stereo-expander';
import { StudioReverb } from './studio-reverb';
import { TubeCompressor } from './tube-compressor';
import { VocalEnhancer } from './vocal-enhancer';

/** Creates the effect with the number that its definition has. Null: there is none. */
export function createEffect(kind: i32, rate: f32, channels: i32): Effect | null {
  switch (kind) {
    case 1:
      return new Amplify(rate, channels);
    case 10:
      return new ParametricEq(rate, channels);
    case 11:
      return new GraphicEq(rate, channels, 10);
    case 12:
      return new GraphicEq(rate, channels, 20);
    case 13:
      return new GraphicEq(rate, channels, 30);
    case 14:
      return new NotchFilter(rate, channels);
    case 15:
      return new ScientificFilter(rate, channels);
    case 16:
      return new FftFilter(rate, channels);
    case 30:
      return new HardLimiter(rate, channels);
    case 31:
      return new SingleBandCompressor(rate, channels);
    case 32:
      return new Dynamics(rate, channels);
    case 33:
      return new MultibandCompressor(rate, channels);
    case 34:
      return new TubeCompressor(rate, channels);
    case 35:
      return new DeEsser(rate, channels);
    case 36:
      return new SpeechLeveler(rate, channels);
    case 37:
      return new ChannelMixer(rate, channels);
    case 38:
      return new LoudnessMaximizer(rate, channels);
    case 39:
      return new DynamicsProcessing(rate, channels);
    case 60:
      return new Delay(rate, channels);
    case 61:
      return new Echo(rate, channels);
    case 62:
      return new AnalogDelay(rate, channels);
    case 70:
      return new Chorus(rate, channels);
    case 71:
      return new Flanger(rate, channels);
    case 72:
      return new Phaser(rate, channels);
    case 73:
      return new ChorusFlanger(rate, channels);
    case 80:
      return new StudioReverb(rate, channels);
    case 81:
      return new Reverb(rate, channels);
    case 82:
      return new FullReverb(rate, channels);
    case 83:
      return new ConvolutionReverb(rate, channels);
    case 90:
      return new Distortion(rate, channels);
    case 91:
      return new GuitarSuite(rate, channels);
    case 92:
      return new VocalEnhancer(rate, channels);
    case 93:
      return new Mastering(rate, channels);
    case 94:
      return new LoudnessMeter(rate, channels);
    case 110:
      return new StereoExpander(rate, channels);
    case 111:
      return new CenterExtractor(rate, channels);
    case 112:
      return new PhaseShifter(rate, channels);
    case 120:
      return new PitchShifter(rate, channels);
    case 121:
      return new PitchCorrection(rate, channels);
    case 131:
      return new HissReduction(rate, channels);
    case 132:
      return new DeNoise(rate, channels);
    case 133:
      return new DeReverb(rate, channels);
    case 134:
      return new AdaptiveNoiseReduction(rate, channels);
    case 135:
      return new NoiseReduction(rate, channels);
    case 130:
      return new DeHummer(rate, channels);
    case 136:
      return new ClickRemover(rate, channels);
    case 137:
      return new PhaseCorrection(rate, channels);
    default:
      return null;
  }
}
