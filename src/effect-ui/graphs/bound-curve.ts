import { buildElement } from '../../core/ui/element';
import type { EffectValues, EnvelopePoint } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { createEnvelopeEditor, type EnvelopeEditorOptions, type PointsEditor } from './envelope-editor';

export interface BoundCurveOptions {
  /** The curve's axes. Whenever they change, the graph is built anew. */
  axes(values: EffectValues): Omit<EnvelopeEditorOptions, 'value' | 'onChange'>;
  /** Names the axes that the values ask for. */
  axesKey(values: EffectValues): string;
  points(values: EffectValues): readonly EnvelopePoint[];
  /** Sets the values for points that someone has drawn. */
  write(points: readonly EnvelopePoint[]): void;
}

export interface BoundCurve {
  readonly el: HTMLElement;
  /** For changes of whatever beside the dialog's values the curve depends on. */
  refresh(): void;
}

/** A drawn curve that sets and follows the dialog's values, on axes that depend on them too. */
export function createBoundCurve(
  context: EffectDialogContext,
  { axes, axesKey, points, write }: BoundCurveOptions,
): BoundCurve {
  const el = buildElement('div.bound-curve');
  let editor: PointsEditor<EnvelopePoint>;
  let shownAxes: string | undefined;
  let shownPoints = '';
  /** The graph has its own points already. Those that come back are rounded. */
  let writing = false;

  const refresh = () => {
    const { values } = context;
    const key = axesKey(values);
    const value = points(values);
    const text = JSON.stringify(value);
    if (key !== shownAxes) {
      editor = createEnvelopeEditor({
        ...axes(values),
        value,
        onChange(drawn) {
          writing = true;
          write(drawn);
          writing = false;
        },
      });
      el.replaceChildren(editor);
    } else if (text !== shownPoints && !writing) {
      editor.setPoints(value);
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
