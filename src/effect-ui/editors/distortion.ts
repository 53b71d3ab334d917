/*
 * Builds the distortion dialog: a curve editor for each half-wave with the link and copy tools
 * between them, above the settings and the post filter. Controls and tools share one context. They
 * write to it with `set`, and whatever depends on a value, such as the `dbRange` row that is
 * disabled on a linear scale, follows from the context and not from the click that changed it.
 */
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createPathIcon } from '../../core/ui/path-icon';
import { distortion } from '../../effects/catalogue/distortion';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  enableWhen,
  fxColumns,
  fxGroup,
  paramCheckbox,
  paramControls,
  watchValues,
} from '../form/bound-controls';
import './distortion.css';
import { createDistortionCurveEditor } from './distortion-curve';
import {
  type DistortionSide,
  type DistortionValues,
  distortionCurveFor,
  drawnCurveId,
  drawnCurveShape,
} from './distortion-shapes';

/** The waveshaping curves of both half-waves, and the settings before and after them. */
export const createDistortionEditor = defineEffectEditor(
  distortion,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    buildElement(
      'div.fx-column',
      buildElement(
        'div.distortion-curves',
        createDistortionCurveEditor(context, 'positive'),
        createCurveTools(context),
        createDistortionCurveEditor(context, 'negative'),
      ),
      fxColumns(
        fxGroup(
          'Settings',
          paramControls(context, ['drive', 'curveSmoothing', 'timeSmoothing', 'mix', 'output']),
          enableWhen(context, paramControls(context, ['dbRange']), ({ linearScale }) => !linearScale),
          paramCheckbox(context, 'linearScale'),
        ),
        fxGroup(
          'Post Filter',
          paramControls(context, ['filter', 'filterType', 'filterFreq', 'filterQ'], {
            labels: { filter: 'Filter the Output' },
          }),
        ),
      ),
    ),
);

function createCurveTools(context: EffectDialogContext<DistortionValues>): HTMLElement {
  const link = buildIconButton('link', 'Link the negative curve to the positive one', {
    title: 'Link: the negative half mirrors the positive curve',
    onclick: () => context.set('symmetric', !context.values.symmetric),
  });
  // Bound to the value, so the button also shows as released when a copy to the negative half
  // clears `symmetric`.
  watchValues(context, ({ symmetric }) => {
    link.ariaPressed = String(symmetric);
  });
  return buildElement(
    'div.distortion-tools',
    link,
    createCopyTool(context, 'positive', 'negative', 'M4 12H20M14 6L20 12L14 18'),
    createCopyTool(context, 'negative', 'positive', 'M20 12H4M10 6L4 12L10 18'),
  );
}

/**
 * Each click copies the curve as it is at that moment. Later edits of one half do not reach the
 * other through this tool.
 */
function createCopyTool(
  context: EffectDialogContext<DistortionValues>,
  from: DistortionSide,
  to: DistortionSide,
  arrow: string,
): HTMLElement {
  return buildElement(
    'button.icon-button',
    {
      type: 'button',
      'aria-label': `Copy the ${from} curve to the ${to} half`,
      title: `Copy ${from} to ${to}`,
      onclick() {
        // Read before the first `set`, because the calls below change the values that this curve
        // is derived from.
        const { kind, drawn, points } = distortionCurveFor(context.values, from);
        // While linked, the negative half mirrors the positive one, so a curve of its own needs
        // the link to end. A copy to the positive half leaves the link as it is.
        if (to === 'negative') context.set('symmetric', false);
        context.set(drawnCurveId(to), points);
        // A drawn curve is selected through `drawnCurveShape`, any other by its own kind. The
        // points are stored before that, so they are in place when the shape switches.
        context.set(to, drawn ? drawnCurveShape : kind);
      },
    },
    createPathIcon(arrow, 16),
  );
}
