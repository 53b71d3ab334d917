import type { AudioDocument } from '../../audio/audio-document';
import { centreView } from '../../timeline/zoom';
import type { DiagnosticProblem } from './problems';

/** Selects a problem and puts the cursor on it. */
export function selectProblem(document: AudioDocument, { start, end }: DiagnosticProblem): void {
  document.setSelection(start, Math.max(end, start + 1));
  document.setCursor(start);
}

/**
 * Zooms in on a problem and its surroundings. `viewFraction` is the horizontal position of its centre in the view, from
 * 0 to 1.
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

/** Whether a problem is completely in the view, and wide enough to be seen. */
export function isProblemVisible({ view }: AudioDocument, { start, end }: DiagnosticProblem): boolean {
  return start >= view.start && end <= view.end && end - start >= (view.end - view.start) / 400;
}

/** The minimum width, in pixels, in which a problem can be judged. */
const minFreeWidth = 60;

/** The centre of the widest part of the editor that a dialog leaves free, from 0 to 1. */
export function freeCentreBeside(dialog: Element | null, editor: Element | undefined): number {
  const box = dialog?.getBoundingClientRect();
  const editorBox = editor?.getBoundingClientRect();
  if (!box || !editorBox || box.left > editorBox.right || box.right < editorBox.left) return 0.5;
  const leftWidth = box.left - editorBox.left;
  const after = editorBox.right - box.right;
  if (Math.max(leftWidth, after) < minFreeWidth) return 0.5;
  return (after > leftWidth ? editorBox.width - after / 2 : leftWidth / 2) / editorBox.width;
}
