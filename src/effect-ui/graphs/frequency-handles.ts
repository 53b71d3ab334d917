import { minLogFrequency } from '../../core/ui/plot/frequency-scale';
import type { Plot } from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import type { EffectValues, ParamId } from '../../effects/params';
import { type EffectDialogContext, snapshotValues } from '../editor';
import { logFrequencyScale, transpose } from './graph-scales';

/** A handle for a frequency parameter. */
export interface FrequencyHandle<Values> {
  /** The frequency parameter. */
  readonly id: ParamId<Values>;
  readonly label: string;
  /** The vertical position, from 0 at the top to 1. Default: 0.5. */
  yOf?(values: Values): number;
  hidden?(values: Values): boolean;
  /** Formats the frequency. Default: in whole Hz. */
  text?(values: Values): string;
}

/**
 * Adds handles to a graph over frequency that are moved horizontally: by the pointer, or in semitones by the arrow
 * keys. They follow the values. Returns a function that updates them after any other change.
 */
export function createFrequencyHandles<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  plot: Plot,
  handles: readonly FrequencyHandle<Values>[],
  top = 20_000,
): () => void {
  const scale = logFrequencyScale(top);
  const buttons = createPlotHandles(plot, {
    snapshot: () => snapshotValues(context),
    drag: (index, x) => context.set(handles[index].id, scale.fromNormalized(x)),
    key(index, { key, shiftKey }) {
      const direction = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[key];
      if (!direction) return false;
      const { id } = handles[index];
      context.set(id, transpose(Number(context.values[id]), direction * (shiftKey ? 4 : 1)));
      return true;
    },
  });
  const show = () => {
    const { values } = context;
    buttons.show(
      handles.map(({ id, label, yOf, hidden, text }) => {
        const frequency = Number(values[id]);
        return {
          label,
          left: `${scale.toNormalized(frequency) * 100}%`,
          top: `${(yOf?.(values) ?? 0.5) * 100}%`,
          value: Math.round(frequency),
          min: minLogFrequency,
          max: top,
          valueText: text?.(values) ?? `${Math.round(frequency)} Hz`,
          hidden: hidden?.(values),
        };
      }),
    );
  };
  context.subscribe(show);
  show();
  return show;
}
