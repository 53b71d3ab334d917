import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { centerView, isInView } from '../zoom';

/** The width of the active document's view in pixels. */
export function viewWidth({ currentView }: App): number {
  return currentView?.surface?.clientWidth || 1000;
}

export function viewSpan({ view }: AppDocument): number {
  return view.end - view.start;
}

/** The step of the arrow keys in frames: ten pixels, but at most a twentieth of the view. */
export function nudgeStep(app: App): number {
  const span = viewSpan(app.active!);
  return Math.max(1, Math.round(Math.min((10 * span) / viewWidth(app), span / 20)));
}

/** Clamps a frame to the range of navigation, and rounds it. */
export function clampToDocument({ extent, length }: AppDocument, frame: number): number {
  return Math.min(extent ?? length, Math.max(0, Math.round(frame)));
}

export function reveal(document: AppDocument, frame: number): void {
  if (!isInView(document, frame)) centerView(document, frame);
}
