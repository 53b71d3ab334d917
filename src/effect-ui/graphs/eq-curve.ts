import type { EffectDefinition } from '../../effects/definition';
import { eqResponseDb } from '../../effects/filter-design';
import type { EffectValues } from '../../effects/params';
import type { EffectEditorFactory } from '../editor';
import { detectEqBands, type EqBandState, hasGain, readEqBands } from './eq-bands';
import { aimAt, frequencyGridTicks, type GraphLine } from './frequency-axis';
import { createResponseGraph, type ResponseHandle } from './response-graph';

export interface EqCurveOptions {
  /** Default: those that the parameters name. */
  bands?(values: EffectValues): readonly EqBandState[];
  /** What lifts the whole curve, in dB. Default: the parameter of that name. */
  offset?(values: EffectValues): number;
  /** How far the graph reaches up and down, in dB. Default: as far as the parameters. */
  range?: number | ((values: EffectValues) => number);
}

/** The curve of an equalizer with a handle for each band. */
export function eqCurveEditor(options: EqCurveOptions = {}): EffectEditorFactory {
  return (context) => {
    const { def } = context;
    const model = detectEqBands(def) ?? { bands: [], offset: null, graphic: false };
    const bandsOf = options.bands ?? ((values) => readEqBands(def, model, values));
    const offsetOf = options.offset ?? ((values) => Number(model.offset === null ? 0 : values[model.offset]));
    const range = options.range ?? widestGain(def);
    const plot = createResponseGraph(context, {
      label: 'Equalizer curve',
      className: 'eq-curve',
      margin: 8,
      span(values) {
        const reach = typeof range === 'function' ? range(values) : range;
        return [-reach, reach];
      },
      frequencies: frequencyGridTicks(20_000, 50),
      levels: ([, reach]) => levelLines(reach),
      response(values, frequencies, rate) {
        const bands = bandsOf(values);
        const middles = bands.filter(({ enabled }) => enabled).map(({ freq }) => freq);
        const aimed = aimAt(frequencies, middles);
        return def.response && !options.bands
          ? def.response(values, aimed, rate)
          : eqResponseDb(bands, aimed, rate, offsetOf(values));
      },
      handles: (values) => bandsOf(values).map((band, index) => bandHandle(def, band, index)),
    });
    return plot.el;
  };
}

/** As far as the effect's gains go, within what can still be read. */
function widestGain({ params }: EffectDefinition): number {
  const gains = params.flatMap((param) =>
    param.type === 'number' && param.unit === 'dB' ? [Math.abs(param.min), Math.abs(param.max)] : [],
  );
  return Math.min(48, Math.max(12, ...gains));
}

function levelLines(reach: number): GraphLine[] {
  const inSixes = reach % 6 === 0;
  const step = reach > 24 ? 12 : inSixes ? 6 : 5;
  const labelled = (inSixes ? [reach, reach / 2, -reach / 2] : [reach, 10, 5, -5, -10]).map(Math.round);
  const lines = new Set(labelled);
  for (let level = Math.ceil(-reach / step) * step; level <= reach; level += step) lines.add(level);
  return [...lines].map((at) => ({
    at,
    label: labelled.includes(at) ? `${at > 0 ? '+' : ''}${at}` : undefined,
  }));
}

function bandHandle(def: EffectDefinition, band: EqBandState, index: number): ResponseHandle {
  const { freq, q, type, ids } = band;
  const section = def.params.find(({ id }) => id === ids.freq)?.section;
  const column = def.layout?.table?.columns.find((each) => each.section === section);
  const place = freq >= 1000 ? `${(freq / 1000).toFixed(2)} kHz` : `${Math.round(freq)} Hz`;
  const valueText = `${place}, ${band.gain.toFixed(1)} dB${ids.q ? `, Q ${q.toFixed(2)}` : ''}`;
  return {
    label: section ?? `Band ${index + 1}`,
    text: column?.label ?? `${index + 1}`,
    freq,
    gain: hasGain(type) ? band.gain : 0,
    enabled: band.enabled,
    ids: { freq: ids.freq, q: ids.q, gain: hasGain(type) ? ids.gain : undefined },
    valueText,
    title: `Band ${index + 1}: ${valueText} Arrows move, Alt+Up/Down or the wheel change Q.`,
  };
}
