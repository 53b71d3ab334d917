import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { centreView, isInView } from './zoom';

/** Puts the playhead on a frame, while playing too. */
export function seekTo(app: App, frame: number): void {
  if (app.currentView?.seek) app.currentView.seek(frame);
  else app.active?.setCursor(frame);
}

/** Puts the playhead on a frame, at most at the document's end, and brings it into view. */
export function jumpPlayheadTo(app: App, frame: number): void {
  const document = app.active;
  if (!document) return;
  // From the free time behind a session's last clip, a step forwards must not lead back to that.
  const last = frame > app.playhead ? Math.max(document.length, app.playhead) : document.length;
  const target = Math.round(Math.min(last, Math.max(0, frame)));
  seekTo(app, target);
  if (!isInView(document, target)) centreView(document, target);
}

/** Keeps the playhead in sight. Editor views call it on every frame while they play. */
export function followPlayhead(app: App, document: AppDocument, mode: string): void {
  if (!app.prefs.get('autoScroll')) return;
  const { start, end } = document.view;
  const span = end - start;
  if (mode === 'center') {
    const last = Math.max(0, (document.extent ?? document.length) - span);
    const centred = Math.min(last, Math.max(0, app.playhead - span / 2));
    if (Math.abs(centred - start) >= span / 2000) document.setView(centred, centred + span);
  } else if (!isInView(document, app.playhead)) {
    const paged = app.playhead - span * 0.05;
    document.setView(paged, paged + span);
  }
}
