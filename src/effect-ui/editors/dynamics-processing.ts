/*
 * Builds the editor of the transfer curve: the graph, a bar of tools and a table of segments. The
 * tools compute a new list of points and store it as `curve`, and the table is rebuilt from the
 * stored points whenever values change. The only state outside the context is the keyboard focus,
 * which tells the remove tool which point is meant.
 */
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { dynamicsProcessing } from '../../effects/catalogue/dynamics-processing';
import type { TransferPoint } from '../../effects/params';
import { defineEffectEditor } from '../editor';
import { fxBar, paramCheckbox, paramOf, watchValues } from '../form/bound-controls';
import { transferCurveEditor } from '../graphs/transfer-curve';
import './dynamics-processing.css';
import {
  addTransferPoint,
  formatRatio,
  invertTransferCurve,
  removeTransferPoint,
  transferSegments,
} from './transfer-points';

/** The transfer curve, tools for its points, and a table of its segments. */
export const createDynamicsCurveEditor = defineEffectEditor(dynamicsProcessing, {}, (context) => {
  const param = paramOf(context, 'curve', 'transfer');
  const points = () => context.values.curve;
  const curve = transferCurveEditor()(context)!;
  // Index of the focused handle, or -1 if the focus is elsewhere. It stands for a point of the
  // curve, so the handles must be in the order of the points.
  const focusedPoint = () =>
    [...curve.querySelectorAll('.plot-handle')].indexOf(document.activeElement as Element);

  // `change` runs at the click, so it works on the points and the focus of that moment and not on
  // those from when the dialog was built.
  const tool = (icon: string, label: string, title: string, change: () => readonly TransferPoint[]) =>
    buildIconButton(icon, label, {
      title,
      // Keeps the focus on the point that the tool applies to.
      onmousedown: (event: MouseEvent) => event.preventDefault(),
      onclick: () => context.set('curve', change()),
    });
  // Kept in a variable because the watcher below disables it.
  const remove = tool('minus', 'Remove a point', 'Remove the focused point (or the last inner point)', () =>
    removeTransferPoint(points(), focusedPoint()),
  );
  const spline = paramCheckbox(context, 'spline');
  spline.title = 'Bend the curve smoothly through its points';
  const tools = fxBar(
    tool('plus', 'Add a point', 'Add a point in the middle of the longest segment', () =>
      addTransferPoint(points()),
    ),
    remove,
    tool(
      'flip-vertical-2',
      'Invert the curve',
      'Invert the curve: compression becomes expansion and back',
      () => invertTransferCurve(points(), param.min, param.max),
    ),
    tool('rotate-ccw', 'Reset the curve', 'Reset the curve', () => structuredClone(param.default)),
    spline,
  );

  const rows = buildElement('tbody');
  watchValues(context, () => {
    // A curve needs its two end points, so with two left there is nothing to remove.
    remove.disabled = points().length <= 2;
    // Segments are numbered from 1 and are replaced as a whole, since adding or removing a point
    // shifts the ones after it.
    rows.replaceChildren(
      ...transferSegments(points()).map(({ ratio, type, threshold }, i) =>
        buildElement(
          'tr',
          [i + 1, formatRatio(ratio), type, threshold].map((text) => buildElement('td', text)),
        ),
      ),
    );
  });
  const head = ['Segment', 'Ratio', 'Type', 'Threshold'].map((name) =>
    buildElement('th', { scope: 'col' }, name),
  );
  return buildElement(
    'div.dynamics-curve',
    curve,
    tools,
    buildElement('table.transfer-segments', buildElement('thead', buildElement('tr', head)), rows),
  );
});
