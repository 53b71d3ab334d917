import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { centerView, isInView } from './zoom';

/** Moves the playhead to a frame, also during playback. */
export function seekTo(app: App, frame: number): void {
  if (app.currentView?.seek) app.currentView.seek(frame);
  else app.active?.setCursor(frame);
}

/** Moves the playhead to a frame, at most to the end of the document, and scrolls it into view. */
export function jumpPlayheadTo(app: App, frame: number): void {
  const document = app.active;
  if (!document) return;
  // If the playhead is after a session's last clip, a step forwards must not move it back to the end of that clip.
  const last = frame > app.playhead ? Math.max(document.length, app.playhead) : document.length;
  const target = Math.round(Math.min(last, Math.max(0, frame)));
  seekTo(app, target);
  if (!isInView(document, target)) centerView(document, target);
}

/** Keeps the playhead visible. Editor views call this in every frame during playback. */
export function followPlayhead(app: App, document: AppDocument, mode: string): void {
  if (!app.prefs.get('autoScroll')) return;
  const { start, end } = document.view;
  const span = end - start;
  if (mode === 'center') {
    const last = Math.max(0, (document.extent ?? document.length) - span);
    const centered = Math.min(last, Math.max(0, app.playhead - span / 2));
    if (Math.abs(centered - start) >= span / 2000) document.setView(centered, centered + span);
  } else if (!isInView(document, app.playhead)) {
    const paged = app.playhead - span * 0.05;
    document.setView(paged, paged + span);
  }
}
