import type { App } from '../app';
import { timeFormatMenuItems } from '../time-format-commands';
import { timeTextWidth } from '../ui/time-format';

/** The playhead's position in the current format. Without a document: 0. */
export function playheadTimeText(app: App): string {
  return app.active ? app.formatTime(Math.round(app.playhead)) : app.formatTime(0, 48000);
}

/**
 * The width of `playheadTimeText` in ems, for the longest time of the document. It keeps the elements around the text
 * in place when playback passes ten minutes or an hour.
 */
export function playheadTimeWidth(app: App): number {
  const { active } = app;
  const end = active ? timeTextWidth(app.formatTime(active.length)) : 0;
  return Math.max(end, timeTextWidth(playheadTimeText(app)));
}

/** Opens the menu of time formats below an element or, with `above`, over it. */
export function openTimeFormatMenu(app: App, anchor: HTMLElement, { above = false } = {}): void {
  const { left, top, bottom } = anchor.getBoundingClientRect();
  app.openMenu(timeFormatMenuItems(app), {
    x: left,
    y: above ? top - 4 : bottom + 2,
    above,
    anchor,
    label: 'Time display format',
  });
}
