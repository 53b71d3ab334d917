import type { AudioDocument } from '../../audio/audio-document';
import type { FrameSpan } from '../../core/frame-spans';
import { centerView } from '../../timeline/zoom';
import type { DiagnosticProblem } from './problems';

/** Selects problems in the editor to show them, in place of what the user has selected. */
export class ProblemSelection {
  /** The shown range of each document, and the selection before. `isShort`: the range is too short to be noticed. */
  readonly #ranges = new WeakMap<AudioDocument, { shown: FrameSpan; before: FrameSpan; isShort: boolean }>();

  /** Selects a problem and puts the cursor on it. */
  show(document: AudioDocument, { kind, start, end }: DiagnosticProblem): void {
    this.restore(document);
    const { selection } = document;
    const shown: FrameSpan = [start, Math.max(end, start + 1)];
    const before: FrameSpan = [selection.start, selection.end];
    this.#ranges.set(document, { shown, before, isShort: kind === 'click' || kind === 'clip' });
    document.setSelection(...shown);
    document.setCursor(start);
  }

  /**
   * Restores the user's selection. Otherwise the next scan or effect would get only a few samples. With `ifAny`, the
   * problem stays selected if nothing was selected before.
   */
  restore(document: AudioDocument, { ifAny = false } = {}): void {
    const ranges = this.#ranges.get(document);
    this.#ranges.delete(document);
    if (!ranges) return;
    const { shown, before } = ranges;
    const { start, end } = document.selection;
    const isShown = start === shown[0] && end === shown[1];
    if (isShown && !(ifAny && before[0] === before[1])) document.setSelection(...before);
  }

  /** Restores the user's selection unless the problem is long enough to be noticed, such as a silence. */
  restoreIfShort(document: AudioDocument): void {
    if (this.#ranges.get(document)?.isShort) this.restore(document);
  }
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
  centerView(document, (start + end) / 2 + (0.5 - viewFraction) * span, span);
}

/** Whether a problem is completely in the view, and wide enough to be seen. */
export function isProblemVisible({ view }: AudioDocument, { start, end }: DiagnosticProblem): boolean {
  return start >= view.start && end <= view.end && end - start >= (view.end - view.start) / 400;
}

/** The minimum width, in pixels, in which a problem can be judged. */
const minFreeWidth = 60;

/** The centre of the widest part of the editor that a dialog leaves free, from 0 to 1. */
export function freeCenterBeside(dialog: Element | null, editor: Element | undefined): number {
  const box = dialog?.getBoundingClientRect();
  const editorBox = editor?.getBoundingClientRect();
  if (!box || !editorBox || box.left > editorBox.right || box.right < editorBox.left) return 0.5;
  const leftWidth = box.left - editorBox.left;
  const after = editorBox.right - box.right;
  if (Math.max(leftWidth, after) < minFreeWidth) return 0.5;
  return (after > leftWidth ? editorBox.width - after / 2 : leftWidth / 2) / editorBox.width;
}
