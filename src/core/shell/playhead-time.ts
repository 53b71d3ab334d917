import type { App } from '../app';
import { timeFormatMenuItems } from '../time-format-commands';
import { timeTextWidth } from '../ui/time-format';

/** The playhead's time in the current format, or the format's zero without a document. */
export function playheadTimeText(app: App): string {
  return app.active ? app.formatTime(Math.round(app.playhead)) : app.formatTime(0, 48000);
}

/**
 * How wide that time gets in the document, in ems. With room for its end, nothing around it moves when playback passes ten
 * minutes or an hour.
 */
export function playheadTimeWidth(app: App): number {
  const { active } = app;
  const end = active ? timeTextWidth(app.formatTime(active.length)) : 0;
  return Math.max(end, timeTextWidth(playheadTimeText(app)));
}

/** Lets the user choose the time format, below the element or, with `above`, over it. */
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
