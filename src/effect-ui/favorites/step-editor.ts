/*
 * Shows the steps of a sequence as table rows in which a step can be removed or its selection
 * changed. The edits are made on a local list of entries, and the caller gets the resulting steps
 * from the returned function. Removing a step redraws all rows, because their numbers and indexes
 * shift, while changing a selection updates just the two range cells.
 */
import type { App } from '../../core/app';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import type { FavoriteStep, StepSelection } from './favorite';
import { stepSelectionText, stepText } from './texts';

interface EditedStep {
  step: FavoriteStep;
  /** The recorded selection, so that it can be chosen again. */
  readonly recorded: StepSelection | null;
}

/** A table to remove the steps of a sequence, and to choose their selections. */
export function createStepEditor(app: App, steps: readonly FavoriteStep[]) {
  // The entries are new objects, so the caller's steps stay unchanged until it takes the result.
  // They outlive a redraw, which keeps the choices made in other rows.
  let edited: EditedStep[] = steps.map((step) => ({ step, recorded: step.select }));
  const body = buildElement('tbody');
  const headings = ['#', 'Action Name', 'Selection', 'Start', 'End'].map((title) =>
    buildElement('th', title),
  );
  const el = buildElement(
    'table.table.step-editor',
    { 'aria-label': 'Steps' },
    buildElement(
      'thead',
      buildElement('tr', headings, buildElement('th', buildElement('span.visually-hidden', 'Remove'))),
    ),
    body,
  );

  function buildRow(entry: EditedStep, index: number): HTMLElement {
    const { step, recorded } = entry;
    const options = [{ value: 'current', label: 'Current selection' }];
    if (recorded) {
      options.push(
        { value: 'relative', label: 'Recorded range (relative)' },
        { value: 'absolute', label: 'Recorded range (time)' },
      );
    }
    const [start, end] = [buildElement('span'), buildElement('span')];
    const showRange = () => {
      [, start.textContent, end.textContent] = stepSelectionText(app, entry.step);
    };
    showRange();
    const choice = createSelect({
      value: step.select?.mode ?? 'current',
      options,
      label: `Selection for step ${index + 1}`,
      onChange(mode) {
        // Only the mode changes, and the recorded frames stay. The assertion holds because the
        // other modes are offered only if there is a recorded selection.
        const select = mode === 'current' ? null : { ...recorded!, mode: mode as StepSelection['mode'] };
        entry.step = { ...step, select };
        showRange();
      },
    });
    choice.disabled = !recorded;
    // The last step can't be removed, since favoriteProblem rejects an empty sequence.
    const remove = buildIconButton('trash-2', `Remove step ${index + 1}`, {
      title: 'Remove step',
      disabled: edited.length === 1,
      onclick() {
        edited = edited.toSpliced(index, 1);
        draw();
        // The focused button has been removed.
        const next = body.children[Math.min(index, edited.length - 1)];
        // Focus moves to the row that took this place, or to the new last one: after removing
        // index 2 of 3 rows, that is index 1. If a single row is left, its button is disabled and
        // the select gets the focus.
        (next.querySelector<HTMLElement>('button:enabled') ?? next.querySelector('select'))?.focus();
      },
    });
    const cells = [String(index + 1), stepText(app, step), choice, start, end, remove];
    return buildElement(
      'tr',
      cells.map((cell) => buildElement('td', cell)),
    );
  }

  function draw(): void {
    body.replaceChildren(...edited.map(buildRow));
  }
  draw();
  return { el, steps: () => edited.map(({ step }) => step) };
}
