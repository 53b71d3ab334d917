import { dbToGain } from '../../core/decibels';
import { type Waveform, waveSample } from './oscillator';

/** Reports the progress of a long computation from time to time, from 0 to 1. */
export type ReportProgress = (fraction: number) => void;

/** The interval between progress reports, in frames. */
const reportFrames = 65536;

/** The parameters that a sweep changes. */
interface Pitch {
  /** Hz. */
  readonly base: number;
  /** The depth and the rate of the frequency modulation, in Hz. */
  readonly modulateBy: number;
  readonly modFreq: number;
}

export interface ToneSpec extends Pitch {
  readonly rate: number;
  readonly frames: number;
  /** The level of each component, and its frequency as a multiple of the tone's. */
  readonly components: readonly number[];
  readonly multipliers: readonly number[];
  readonly waveform: Waveform;
  readonly symmetry: number;
  /** The values at the end of the sweep. */
  readonly sweep?: (Pitch & { readonly curve: SweepCurve }) | null;
  readonly volumeDb: number;
  /** Degrees. */
  readonly startPhase?: number;
}

export type SweepCurve = 'log' | 'linear';

/** Converts decibels to a gain. -200 dB and less is silence. */
export function dbToGainFloored(decibels: number): number {
  return decibels <= -200 ? 0 : dbToGain(decibels);
}

/** Interpolates between two values, linearly or logarithmically. */
export function sweepValue(from: number, to: number, share: number, curve: SweepCurve = 'linear'): number {
  if (from === to) return from;
  return curve === 'log' && from > 0 && to > 0 ? from * (to / from) ** share : from + (to - from) * share;
}

/**
 * Synthesizes a tone of up to five components with frequency modulation and a sweep. Components above half the sample
 * rate are silent.
 */
export function synthesizeTone(spec: ToneSpec, report?: ReportProgress): Float32Array<ArrayBuffer> {
  const { rate, base, modulateBy, modFreq, waveform, symmetry, sweep, startPhase = 0 } = spec;
  const frames = Math.max(0, Math.trunc(spec.frames));
  const samples = new Float32Array(frames);
  const levels = Float64Array.from(spec.components, (level) => Math.max(0, level) || 0);
  const multipliers = Float64Array.from(levels, (_, i) => spec.multipliers[i] ?? i + 1);
  const sum = levels.reduce((total, level) => total + level, 0);
  if (sum === 0) return samples;
  const gain = dbToGainFloored(spec.volumeDb) / sum;
  const phases = new Float64Array(levels.length).fill(wrap(startPhase / 360));
  let modulationPhase = 0;
  for (let i = 0; i < frames; i++) {
    let frequency = base;
    let depth = modulateBy;
    let speed = modFreq;
    if (sweep && frames > 1) {
      const share = i / (frames - 1);
      frequency = sweepValue(base, sweep.base, share, sweep.curve);
      depth = sweepValue(modulateBy, sweep.modulateBy, share);
      speed = sweepValue(modFreq, sweep.modFreq, share, sweep.curve);
    }
    if (depth !== 0) frequency += depth * Math.sin(2 * Math.PI * modulationPhase);
    modulationPhase = wrap(modulationPhase + speed / rate);
    let sample = 0;
    for (let c = 0; c < levels.length; c++) {
      const step = (frequency * multipliers[c]) / rate;
      if (levels[c] > 0 && Math.abs(step) < 0.5) {
        sample += levels[c] * waveSample(waveform, phases[c], Math.abs(step), symmetry);
      }
      phases[c] = wrap(phases[c] + step);
    }
    samples[i] = sample * gain;
    if (report && i % reportFrames === 0) report(i / frames);
  }
  return samples;
}

type Shape = Pick<ToneSpec, 'components' | 'multipliers' | 'waveform' | 'symmetry'>;

/** Computes some cycles of a tone for a plot, normalized. */
export function toneCyclePreview(
  { components, multipliers, waveform, symmetry }: Shape,
  points = 256,
  cycles = 2,
): Float32Array {
  const samples = Float32Array.from({ length: points }, (_, i) => {
    const place = (i / points) * cycles;
    return components.reduce(
      (sum, level, c) =>
        level ? sum + level * waveSample(waveform, wrap(place * multipliers[c]), 0, symmetry) : sum,
      0,
    );
  });
  const peak = samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
  return peak > 0 ? samples.map((sample) => sample / peak) : samples;
}

function wrap(phase: number): number {
  return phase - Math.floor(phase);
}
