import { roundTo } from '../../core/numbers';
import { activeSession } from '../../core/session';
import { getBeatSeconds } from '../../core/ui/time-format';
import type { NumberParam } from '../../effects/params';
import type { EffectDialogContext } from '../editor';

/** The units of delay times. */
export const delayTimeUnitOptions = [
  { value: 'ms', label: 'Milliseconds' },
  { value: 'beats', label: 'Beats' },
  { value: 'samples', label: 'Samples' },
] as const;

export type DelayTimeUnit = (typeof delayTimeUnitOptions)[number]['value'];

/** The tempo and sample rate for converting milliseconds to beats and samples. */
export interface TempoContext {
  /** In BPM. */
  readonly tempo: number;
  readonly beatMs: number;
  readonly rate: number;
}

/** The tempo and sample rate of the audio that the effect is applied to. */
export function tempoContext({ app, doc }: EffectDialogContext): TempoContext {
  const options = app.timeOptions();
  const tempo = (!doc && activeSession(app)?.state.tempo) || options.tempo || 120;
  return {
    tempo,
    beatMs: 1000 * getBeatSeconds({ ...options, tempo }),
    rate: doc?.sampleRate ?? (app.engine.rate || 48_000),
  };
}

export function msToUnit(ms: number, unit: DelayTimeUnit, { beatMs, rate }: TempoContext): number {
  return unit === 'beats' ? ms / beatMs : unit === 'samples' ? (ms * rate) / 1000 : ms;
}

export function unitToMs(value: number, unit: DelayTimeUnit, { beatMs, rate }: TempoContext): number {
  return unit === 'beats' ? value * beatMs : unit === 'samples' ? (value * 1000) / rate : value;
}

/** Converts a time parameter to another unit. */
export function paramInUnit(param: NumberParam, unit: DelayTimeUnit, tempo: TempoContext): NumberParam {
  if (unit === 'ms') return param;
  const step = unit === 'samples' ? 1 : 0.001;
  const convert = (ms: number) => roundTo(Math.round(msToUnit(ms, unit, tempo) / step) * step, 3);
  return {
    ...param,
    min: convert(param.min),
    max: convert(param.max),
    default: convert(param.default),
    step,
    unit,
    scale: unit === 'samples' ? 'linear' : param.scale,
  };
}

/** Converts a rate in Hz to the period in beats. The inverse is the same function. */
export function rateToBeats(rate: number, { beatMs }: TempoContext): number {
  return 1000 / (Math.max(1e-6, rate) * beatMs);
}

/** "120 BPM" */
export function formatTempo({ tempo }: TempoContext): string {
  return `${roundTo(tempo, 2)} BPM`;
}
