import type { EffectValues } from '../../effects/params';
import { toneComponents } from './definitions';
import { type NoiseColor, type NoiseStyle, synthesizeNoise } from './noise';
import type { Waveform } from './oscillator';
import { dbToGainFloored, type ReportProgress, type SweepCurve, synthesizeTone, type ToneSpec } from './tone';

export interface GenerateRequest {
  readonly generator: 'tones' | 'noise';
  readonly values: EffectValues;
  readonly rate: number;
  readonly channels: number;
  /** The same noise for the same number. */
  readonly seed: number;
}

export interface GenerateProtocol {
  request: GenerateRequest;
  result: Float32Array<ArrayBuffer>[];
  /** How far it is. */
  part: number;
}

/** The sound that a generator's dialog describes. */
export function generateChannels(
  request: GenerateRequest,
  report?: ReportProgress,
): Float32Array<ArrayBuffer>[] {
  return request.generator === 'tones'
    ? generateToneChannels(request, report)
    : generateNoiseChannels(request, report);
}

/** One channel, or two where they are at different phases. */
function generateToneChannels(
  { values, rate, channels }: GenerateRequest,
  report?: ReportProgress,
): Float32Array<ArrayBuffer>[] {
  const spec = toneSpec(values, rate);
  const offset = Number(values.phaseOffset);
  if (channels < 2 || offset === 0) return [synthesizeTone(spec, report)];
  return [0, offset].map((phase, i) =>
    synthesizeTone({ ...spec, startPhase: spec.startPhase! + phase }, (share) => report?.((i + share) / 2)),
  );
}

/** What a tone's dialog says, as the synthesis takes it. */
export function toneSpec(values: EffectValues, rate: number): ToneSpec {
  const number = (id: string) => Number(values[id]);
  return {
    rate,
    frames: Math.round(number('duration') * rate),
    base: number('base'),
    modulateBy: number('modulateBy'),
    modFreq: number('modFreq'),
    components: toneComponents.map((n) => (values[`on${n}`] ? dbToGainFloored(number(`amp${n}`)) : 0)),
    multipliers: toneComponents.map((n) => number(`mul${n}`)),
    waveform: values.waveform as Waveform,
    symmetry: number('symmetry') / 100,
    sweep: values.sweep
      ? {
          base: number('endBase'),
          modulateBy: number('endModulateBy'),
          modFreq: number('endModFreq'),
          curve: values.sweepCurve as SweepCurve,
        }
      : null,
    volumeDb: number('volume'),
    startPhase: number('startPhase'),
  };
}

function generateNoiseChannels(
  { values, rate, channels, seed }: GenerateRequest,
  report?: ReportProgress,
): Float32Array<ArrayBuffer>[] {
  const number = (id: string) => Number(values[id]);
  const spec = {
    frames: Math.round(number('duration') * rate),
    channels,
    rate,
    color: values.color as NoiseColor,
    intensity: number('intensity') / 100,
    volumeDb: number('volume'),
    style: values.style as NoiseStyle,
    delayUs: number('delay'),
    dcOffset: number('dcOffset') / 100,
    seed,
  };
  return synthesizeNoise(spec, report);
}
