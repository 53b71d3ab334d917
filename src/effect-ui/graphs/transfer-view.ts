import {
  createPlot,
  drawPlotGrid,
  drawPlotLabel,
  drawPlotLine,
  drawUnityLine,
} from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import type { EffectDefinition } from '../../effects/definition';
import { formatParam } from '../../effects/param-text';
import type { EffectValues, ParamId } from '../../effects/params';
import { defineEffectEditor, type EffectEditorFactory, snapshotValues } from '../editor';
import { paramOf } from '../form/bound-controls';
import './graphs.css';

/** The number of input levels at which the curve is calculated. */
const curvePoints = 121;

/** The lowest level of the graph, in dB. */
const floor = -60;
const gridLevels = [-10, -20, -30, -40, -50];

/** The position of a level on either axis, from 0 to 1. */
const positionOf = (level: number) => Math.min(1, Math.max(0, (level - floor) / -floor));

/** Defines an editor with the transfer curve of a compressor or limiter, and a handle for its threshold or ceiling. */
export function transferViewEditor<Values extends EffectValues>(
  effect: EffectDefinition<Values>,
  id: ParamId<Values>,
  label: 'Threshold' | 'Ceiling',
): EffectEditorFactory {
  const outputOf = (values: Values, level: number) => effect.transfer!(values, level);
  return defineEffectEditor(effect, {}, (context) => {
    const plot = createPlot('transfer-view', 'Transfer curve', (drawing, width, height) => {
      const xOf = (level: number) => ((level - floor) / -floor) * width;
      const yOf = (level: number) => height - ((level - floor) / -floor) * height;
      drawPlotGrid(drawing, width, height, gridLevels.map(xOf), gridLevels.map(yOf));
      drawUnityLine(drawing, width, height, 0);
      for (const level of [-40, -20]) {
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

    const param = paramOf(context, id);
    const currentLevel = () => Number(context.values[id]);
    const handles = createPlotHandles(plot, {
      snapshot: () => snapshotValues(context),
      drag: (_, x) => context.set(id, floor + x * -floor),
      key(_, { key, shiftKey }) {
        const direction = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[key];
        if (!direction) return false;
        context.set(id, currentLevel() + direction * (shiftKey ? 5 : 0.5));
        return true;
      },
    });
    const show = () => {
      const level = currentLevel();
      handles.show([
        {
          label,
          left: `${positionOf(level) * 100}%`,
          top: `${(1 - positionOf(outputOf(context.values, level))) * 100}%`,
          value: level,
          min: floor,
          max: 0,
          valueText: formatParam(param, level),
        },
      ]);
      plot.redraw();
    };
    context.subscribe(show);
    show();
    return plot.el;
  });
}
