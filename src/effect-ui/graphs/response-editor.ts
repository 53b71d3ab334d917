import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { defineEffectEditor, type EffectEditorFactory } from '../editor';
import { formatFrequencyText, frequencyGridTicks, type GraphLine } from './frequency-axis';
import { createResponseGraph, type ResponseHandle } from './response-graph';

/** A handle for a band. */
export interface BandHandle<Values> {
  /** Default: "Band" and its number. */
  readonly label?: string;
  /** Hz. */
  readonly freq: number;
  /** dB. */
  readonly gain: number;
  readonly q?: number;
  readonly enabled?: boolean;
  /** The parameters that the handle changes. */
  readonly ids: ResponseHandle<Values>['ids'];
}

export interface ResponseEditorOptions<Values> {
  readonly label?: string;
  /** The lowest and highest level on the graph, in dB. */
  readonly span?: readonly [bottom: number, top: number];
  /** The distance of the grid lines in dB. */
  readonly step?: number;
  /** The response in dB. Default: that of the effect's definition. */
  response?(values: Values, frequencies: ArrayLike<number>, rate: number): ArrayLike<number>;
  handles?(values: Values): readonly BandHandle<Values>[];
  readonly className?: string;
}

/** Defines an editor with the frequency response of an effect and a handle for each of its bands. */
export function createResponseGraphEditor<Values extends EffectValues>(
  effect: EffectDefinition<Values>,
  {
    label = 'Frequency response',
    span = [-24, 24],
    step = 6,
    response = (...args) => effect.response?.(...args) ?? [],
    handles,
    className,
  }: ResponseEditorOptions<Values> = {},
): EffectEditorFactory {
  const levels = levelLines(span, step);
  return defineEffectEditor(
    effect,
    {},
    (context) =>
      createResponseGraph(context, {
        label,
        className,
        margin: 6,
        span: () => span,
        frequencies: frequencyGridTicks(),
        levels: () => levels,
        response,
        handles: (values) => handles?.(values).map(describe) ?? [],
      }).el,
  );
}

/** Every second line has a label, or all if there are few. */
function levelLines([bottom, top]: readonly [number, number], step: number): GraphLine[] {
  const first = Math.ceil(bottom / step) * step;
  const count = Math.floor((top - first) / step) + 1;
  return Array.from({ length: count }, (_, i) => {
    const at = first + i * step;
    return { at, label: count < 8 || i % 2 === 0 ? `${at > 0 ? '+' : ''}${at}` : undefined };
  });
}

function describe<Values>(
  { label, freq, gain, q, enabled, ids }: BandHandle<Values>,
  index: number,
): ResponseHandle<Values> {
  const width = q === undefined ? '' : `, Q ${q.toFixed(2)}`;
  return {
    label: label ?? `Band ${index + 1}`,
    freq,
    gain,
    enabled,
    ids,
    valueText: `${formatFrequencyText(freq)}, ${gain.toFixed(1)} dB${width}`,
  };
}
