import { readCssVar } from '../../core/ui/colors';
import { createPlot, drawPlotGrid, drawPlotLabel, drawPlotLine } from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import { formatParam } from '../../effects/param-text';
import type { EffectValues } from '../../effects/params';
import type { EffectEditorFactory } from '../editor';
import { type DynamicsParamIds, dynamicsTransferLevel, findDynamicsParams } from './dynamics-params';
import './graphs.css';

/** How many inputs the curve is computed at. */
const curvePoints = 121;

/** What a compressor or limiter does to levels, with a handle for its threshold or ceiling. */
export function transferViewEditor({
  ids,
  floor = -60,
}: {
  /** Default: those that the parameters name. */
  ids?: DynamicsParamIds;
  /** The lowest level of the graph, in dB. */
  floor?: number;
} = {}): EffectEditorFactory {
  return (context) => {
    const { def } = context;
    const roles = ids ?? findDynamicsParams(def) ?? {};
    const settings = (values: EffectValues) =>
      Object.fromEntries(Object.entries(roles).map(([role, id]) => [role, Number(values[id])]));
    // What the effect says of itself is what its kernel does.
    const outputOf = (values: EffectValues, level: number) =>
      def.transfer?.(values, level) ?? dynamicsTransferLevel(level, settings(values));
    const placeOf = (level: number) => Math.min(1, Math.max(0, (level - floor) / -floor));
    const tens = Array.from({ length: Math.ceil(-floor / 10) - 1 }, (_, i) => -10 * (i + 1));

    const plot = createPlot('transfer-view', 'Transfer curve', (drawing, width, height) => {
      const xOf = (level: number) => ((level - floor) / -floor) * width;
      const yOf = (level: number) => height - ((level - floor) / -floor) * height;
      drawPlotGrid(drawing, width, height, tens.map(xOf), tens.map(yOf));
      const diagonal = [
        [0, height],
        [width, 0],
      ] as const;
      drawPlotLine(drawing, diagonal, { color: readCssVar('--grid-strong'), width: 1, dash: [3, 3] });
      for (const level of [-40, -20]) {
        if (level <= floor) continue;
        drawPlotLabel(drawing, `${level}`, xOf(level) + 3, height - 14);
        drawPlotLabel(drawing, `${level}`, 3, yOf(level) + 2);
      }
      drawPlotLine(
        drawing,
        Array.from({ length: curvePoints }, (_, i) => {
          const level = floor * (1 - i / (curvePoints - 1));
          const output = Math.min(6, Math.max(floor - 6, outputOf(context.values, level)));
          return [xOf(level), yOf(output)] as const;
        }),
      );
    });

    const id = roles.threshold ?? roles.ceiling;
    const param = def.params.find((each) => each.id === id);
    const set = (level: number) => id && context.set(id, level);
    /** What is added before the threshold counts, so that the handle stands at the level that goes in. */
    const boostOf = (values: EffectValues) =>
      roles.threshold && roles.boost ? Number(values[roles.boost]) : 0;
    const handles = createPlotHandles(plot, {
      drag: (_, x) => set(floor + x * -floor + boostOf(context.values)),
      key(_, { key, shiftKey }) {
        const direction = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[key];
        if (!direction || !id) return false;
        set(Number(context.values[id]) + direction * (shiftKey ? 5 : 0.5));
        return true;
      },
    });
    const show = () => {
      const { values } = context;
      const level = Number(id ? values[id] : 0);
      const input = level - boostOf(values);
      handles.show([
        {
          label: roles.threshold ? 'Threshold' : 'Ceiling',
          left: `${placeOf(input) * 100}%`,
          top: `${(1 - placeOf(outputOf(values, input))) * 100}%`,
          value: level,
          min: floor,
          max: 0,
          valueText: param ? formatParam(param, level) : `${level} dB`,
        },
      ]);
      plot.redraw();
    };
    context.subscribe(show);
    show();
    return plot.el;
  };
}
