import type { AudioDocument } from '../../audio/audio-document';
import { centreView } from '../../timeline/zoom';
import type { DiagnosticProblem } from './problems';

/** Selects a problem and puts the cursor on it. */
export function selectProblem(document: AudioDocument, { start, end }: DiagnosticProblem): void {
  document.setSelection(start, Math.max(end, start + 1));
  document.setCursor(start);
}

/**
 * Zooms in on a problem, with as much around it as it takes to judge it. `place` is where in the view its middle comes
 * to lie, from 0 to 1.
 */
export function zoomToProblem(
  document: AudioDocument,
  { kind, start, end }: DiagnosticProblem,
  viewFraction = 0.5,
): void {
  const [factor, seconds] = kind === 'click' || kind === 'clip' ? [40, 0.05] : [1.5, 0.5];
  const span = Math.max((end - start) * factor, seconds * document.sampleRate);
  centreView(document, (start + end) / 2 + (0.5 - viewFraction) * span, span);
}

/** Whether a problem is wholly in sight, and not too small to be seen. */
export function isProblemInSight({ view }: AudioDocument, { start, end }: DiagnosticProblem): boolean {
  return start >= view.start && end <= view.end && end - start >= (view.end - view.start) / 400;
}

/** In pixels. Less of the editor shows nothing of a problem. */
const minFreeWidth = 60;

/** Where the middle of what a dialog leaves free of the editor lies in its width, from 0 to 1. */
export function freeCentreBeside(dialog: Element | null, editor: Element | undefined): number {
  const box = dialog?.getBoundingClientRect();
  const lanes = editor?.getBoundingClientRect();
  if (!box || !lanes || box.left > lanes.right || box.right < lanes.left) return 0.5;
  const before = box.left - lanes.left;
  const behind = lanes.right - box.right;
  if (Math.max(before, behind) < minFreeWidth) return 0.5;
  return (behind > before ? lanes.width - behind / 2 : before / 2) / lanes.width;
}
