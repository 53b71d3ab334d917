import { buildElement } from '../../core/ui/element';
import { normalizeEnvelopeParam } from '../../effects/envelope-points';
import type { RangePoint } from '../../effects/params';
import { type EffectDialogContext, snapshotValues } from '../editor';
import { createEnvelopeEditor, type EnvelopeEditorOptions, type PointsEditor } from './envelope-editor';
import { exactCurve } from './exact-curve';

export interface BoundCurveOptions<Values, Point> {
  /** The axes of the graph, which is built again when they change. */
  axes(values: Values): Omit<EnvelopeEditorOptions, 'value' | 'onChange'>;
  /** A key that changes with the axes. */
  axesKey(values: Values): string;
  /** The points of the curve that are on the graph. */
  points(values: Values): readonly Point[];
  toGraph(point: Point, values: Values): RangePoint;
  fromGraph(point: RangePoint, values: Values): Point;
  /** Writes the edited points to the values. */
  write(points: readonly Point[]): void;
}

export interface BoundCurve {
  readonly el: HTMLElement;
  /** Updates the graph after a change of anything else than the dialog's values. */
  refresh(): void;
}

/** Creates a curve editor with a two-way binding to the dialog's values, which can also determine its axes. */
export function createBoundCurve<Values, Point>(
  context: EffectDialogContext<Values>,
  { axes, axesKey, points, toGraph, fromGraph, write }: BoundCurveOptions<Values, Point>,
): BoundCurve {
  const el = buildElement('div.bound-curve');
  let editor: PointsEditor<RangePoint>;
  let shownAxes: string | undefined;
  let shownPoints = '';
  /** Set while the editor writes its own points, which are not read back because they are rounded. */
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
        // Unchanged points keep their stored values, which can lie outside of the graph.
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
