import { type NoiseValues, type ToneValues, toneComponents } from './definitions';
import { synthesizeNoise } from './noise';
import { dbToGainFloored, type ReportProgress, synthesizeTone, type ToneSpec } from './tone';

/** The values of a generator's dialog. */
export type GeneratedSound = { readonly tones: ToneValues } | { readonly noise: NoiseValues };

export interface GenerateRequest {
  readonly sound: GeneratedSound;
  readonly rate: number;
  readonly channels: number;
  /** The seed of the noise. */
  readonly seed: number;
}

export interface GenerateProtocol {
  request: GenerateRequest;
  result: Float32Array<ArrayBuffer>[];
  /** The progress, from 0 to 1. */
  part: number;
}

/** Generates the sound for the values of a dialog. */
export function generateChannels(
  { sound, rate, channels, seed }: GenerateRequest,
  report?: ReportProgress,
): Float32Array<ArrayBuffer>[] {
  if ('tones' in sound) return generateToneChannels(sound.tones, rate, channels, report);
  const { duration, color, intensity, volume, style, delay, dcOffset } = sound.noise;
  const spec = {
    frames: Math.round(duration * rate),
    channels,
    rate,
    color,
    intensity: intensity / 100,
    volumeDb: volume,
    style,
    delayUs: delay,
    dcOffset: dcOffset / 100,
    seed,
  };
  return synthesizeNoise(spec, report);
}

/** Generates one channel, or two if they have different phases. */
function generateToneChannels(
  values: ToneValues,
  rate: number,
  channels: number,
  report?: ReportProgress,
): Float32Array<ArrayBuffer>[] {
  const spec = toneSpec(values, rate);
  const offset = values.phaseOffset;
  if (channels < 2 || offset === 0) return [synthesizeTone(spec, report)];
  return [0, offset].map((phase, i) =>
    synthesizeTone({ ...spec, startPhase: spec.startPhase! + phase }, (share) => report?.((i + share) / 2)),
  );
}

/** Converts the values of the tone dialog to the parameters of the synthesis. */
export function toneSpec(values: ToneValues, rate: number): ToneSpec {
  const { duration, base, modulateBy, modFreq, waveform, symmetry, volume, startPhase } = values;
  return {
    rate,
    frames: Math.round(duration * rate),
    base,
    modulateBy,
    modFreq,
    components: toneComponents.map((n) => (values[`on${n}`] ? dbToGainFloored(values[`amp${n}`]) : 0)),
    multipliers: toneComponents.map((n) => values[`mul${n}`]),
    waveform,
    symmetry: symmetry / 100,
    sweep: values.sweep
      ? {
          base: values.endBase,
          modulateBy: values.endModulateBy,
          modFreq: values.endModFreq,
          curve: values.sweepCurve,
        }
      : null,
    volumeDb: volume,
    startPhase,
  };
}
