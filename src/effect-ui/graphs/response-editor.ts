import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { defineEffectEditor, type EffectEditorFactory } from '../editor';
import { formatFrequencyText, frequencyGridTicks, type GraphLine } from './frequency-axis';
import { createResponseGraph, type ResponseHandle } from './response-graph';

/** A band that can be taken hold of. */
export interface BandHandle<Values> {
  /** Default: "Band" and its number. */
  readonly label?: string;
  /** Hz. */
  readonly freq: number;
  /** dB. */
  readonly gain: number;
  readonly q?: number;
  readonly enabled?: boolean;
  /** The parameters that it sets. */
  readonly ids: ResponseHandle<Values>['ids'];
}

export interface ResponseEditorOptions<Values> {
  readonly label?: string;
  /** The levels at the bottom and the top, in dB. */
  readonly span?: readonly [bottom: number, top: number];
  /** dB from one line to the next. */
  readonly step?: number;
  /** The level at each frequency in dB. Default: the effect's own response. */
  response?(values: Values, frequencies: ArrayLike<number>, rate: number): ArrayLike<number>;
  handles?(values: Values): readonly BandHandle<Values>[];
  readonly className?: string;
}

/** The curve that an effect gives to the sound, with a handle for each of its bands. */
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

/** Every second line has its label, or all where there are few. */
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
