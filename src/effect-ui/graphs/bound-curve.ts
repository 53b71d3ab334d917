import { buildElement } from '../../core/ui/element';
import { normalizeEnvelopeParam } from '../../effects/envelope-points';
import type { RangePoint } from '../../effects/params';
import { type EffectDialogContext, snapshotValues } from '../editor';
import { createEnvelopeEditor, type EnvelopeEditorOptions, type PointsEditor } from './envelope-editor';
import { exactCurve } from './exact-curve';

export interface BoundCurveOptions<Values, Point> {
  /** The curve's axes. Whenever they change, the graph is built anew. */
  axes(values: Values): Omit<EnvelopeEditorOptions, 'value' | 'onChange'>;
  /** Names the axes that the values ask for. */
  axesKey(values: Values): string;
  /** What the values hold, as far as the graph shows it. */
  points(values: Values): readonly Point[];
  toGraph(point: Point, values: Values): RangePoint;
  fromGraph(point: RangePoint, values: Values): Point;
  /** Sets the values for points that someone has drawn. */
  write(points: readonly Point[]): void;
}

export interface BoundCurve {
  readonly el: HTMLElement;
  /** For changes of whatever beside the dialog's values the curve depends on. */
  refresh(): void;
}

/** A drawn curve that sets and follows the dialog's values, on axes that depend on them too. */
export function createBoundCurve<Values, Point>(
  context: EffectDialogContext<Values>,
  { axes, axesKey, points, toGraph, fromGraph, write }: BoundCurveOptions<Values, Point>,
): BoundCurve {
  const el = buildElement('div.bound-curve');
  let editor: PointsEditor<RangePoint>;
  let shownAxes: string | undefined;
  let shownPoints = '';
  /** The graph has its own points already. Those that come back are rounded. */
  let isWriting = false;

  const graphPointsOf = (values: Values) => points(values).map((point) => toGraph(point, values));
  const build = (values: Values) => {
    const options = axes(values);
    return createEnvelopeEditor({
      snapshot: () => snapshotValues(context),
      render: exactCurve(context),
      ...options,
      value: graphPointsOf(values),
      onChange(drawn) {
        const { values: before } = context;
        const existing = points(before);
        const graphPoints = normalizeEnvelopeParam(graphPointsOf(before), options.param);
        // The graph may end before a point does. Who moves another one must not cut it off.
        const changed = drawn.map((point) => {
          const index = graphPoints.findIndex(({ t, v }) => t === point.t && v === point.v);
          return index < 0 ? fromGraph(point, before) : existing[index];
        });
        isWriting = true;
        write(changed);
        isWriting = false;
      },
    });
  };
  const refresh = () => {
    const { values } = context;
    const key = axesKey(values);
    const graphPoints = graphPointsOf(values);
    const text = JSON.stringify(graphPoints);
    if (key !== shownAxes) {
      editor = build(values);
      el.replaceChildren(editor);
    } else if (text !== shownPoints && !isWriting) {
      editor.setPoints(graphPoints);
    } else {
      editor.redraw();
    }
    shownAxes = key;
    shownPoints = text;
  };
  context.subscribe(refresh);
  refresh();
  return { el, refresh };
}
