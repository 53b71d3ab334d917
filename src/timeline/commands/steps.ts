import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { centreView, isInView } from '../zoom';

/** How wide the active document is drawn, in pixels. */
export function viewWidth({ currentView }: App): number {
  return currentView?.surface?.clientWidth || 1000;
}

export function viewSpan({ view }: AppDocument): number {
  return view.end - view.start;
}

/** Ten pixels of time, but never more than a twentieth of what is visible. */
export function nudgeStep(app: App): number {
  const span = viewSpan(app.active!);
  return Math.max(1, Math.round(Math.min((10 * span) / viewWidth(app), span / 20)));
}

/** The nearest whole frame that navigation may reach. */
export function clampToDocument({ extent, length }: AppDocument, frame: number): number {
  return Math.min(extent ?? length, Math.max(0, Math.round(frame)));
}

export function reveal(document: AppDocument, frame: number): void {
  if (!isInView(document, frame)) centreView(document, frame);
}
