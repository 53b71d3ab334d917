import type { App } from '../core/app';
import { announce } from '../core/ui/toast';

/** Says what a key has done, for eyes in the status line and for a screen reader. */
export function report(app: App, text: string): void {
  app.setStatus(text);
  announce(text);
}
