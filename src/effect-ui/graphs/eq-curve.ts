import type { EffectBand, EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import type { EffectEditorFactory } from '../editor';
import { frequencyGridTicks, type GraphLine, snapFrequencies } from './frequency-axis';
import { createResponseGraph, type ResponseHandle } from './response-graph';

export interface EqCurveOptions {
  /** The maximum gain on the graph in dB, up and down. Default: that of the parameters. */
  range?: number | ((values: EffectValues) => number);
}

/** Defines an editor with the response of an equalizer and a handle for each band. */
export function eqCurveEditor(options: EqCurveOptions = {}): EffectEditorFactory {
  return (context) => {
    const { def } = context;
    const { bands = [] } = def;
    const range = options.range ?? maxGraphGain(def);
    const handlesOf = (values: EffectValues) =>
      bands.map((band, index) => bandHandle(def, band, index, values));
    const plot = createResponseGraph(context, {
      label: 'Equalizer curve',
      className: 'eq-curve',
      margin: 8,
      span(values) {
        const maxGain = typeof range === 'function' ? range(values) : range;
        return [-maxGain, maxGain];
      },
      frequencies: frequencyGridTicks(20_000, 50),
      levels: ([, maxGain]) => levelLines(maxGain),
      response(values, frequencies, rate) {
        const centers = handlesOf(values).flatMap(({ enabled, freq }) => (enabled ? freq : []));
        return def.response!(values, snapFrequencies(frequencies, centers), rate);
      },
      handles: handlesOf,
    });
    return plot.el;
  };
}

/** The maximum gain of the effect's parameters, limited to a readable scale. */
function maxGraphGain({ params }: EffectDefinition): number {
  const gains = params.flatMap((param) =>
    param.type === 'number' && param.unit === 'dB' ? [Math.abs(param.min), Math.abs(param.max)] : [],
  );
  return Math.min(48, Math.max(12, ...gains));
}

function levelLines(maxGain: number): GraphLine[] {
  const isMultipleOf6 = maxGain % 6 === 0;
  const step = maxGain > 24 ? 12 : isMultipleOf6 ? 6 : 5;
  const labelled = (isMultipleOf6 ? [maxGain, maxGain / 2, -maxGain / 2] : [maxGain, 10, 5, -5, -10]).map(
    Math.round,
  );
  const lines = new Set(labelled);
  for (let level = Math.ceil(-maxGain / step) * step; level <= maxGain; level += step) lines.add(level);
  return [...lines].map((at) => ({
    at,
    label: labelled.includes(at) ? `${at > 0 ? '+' : ''}${at}` : undefined,
  }));
}

function bandHandle(
  { params, bands }: EffectDefinition,
  { on, freq: freqParam, gain: ownGain, q, short }: EffectBand,
  index: number,
  values: EffectValues,
): ResponseHandle {
  const fixed = typeof freqParam === 'number';
  const freq = fixed ? freqParam : Number(values[freqParam]);
  // A band whose own gain is disabled has that of the first band.
  const hasSharedGain = params.find(({ id }) => id === ownGain)?.enabledIf?.(values) === false;
  const gainId = hasSharedGain ? bands![0].gain : ownGain;
  const gain = gainId ? Number(values[gainId]) : 0;
  const frequency = freq >= 1000 ? `${(freq / 1000).toFixed(2)} kHz` : `${Math.round(freq)} Hz`;
  const valueText = `${frequency}, ${gain.toFixed(1)} dB${q ? `, Q ${Number(values[q]).toFixed(2)}` : ''}`;
  return {
    label: params.find(({ id }) => id === freqParam)?.section ?? `Band ${index + 1}`,
    text: short ?? `${index + 1}`,
    freq,
    gain,
    enabled: !on || Boolean(values[on]),
    ids: { freq: fixed ? undefined : freqParam, gain: gainId, q },
    valueText,
    title: `Band ${index + 1}: ${valueText}. ${q ? 'Arrows move, Alt+Up/Down or the wheel change Q.' : 'Arrows move.'}`,
  };
}
