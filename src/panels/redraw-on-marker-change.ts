import type { App } from '../core/app';
import { timeFormatPrefKeys } from '../core/ui/time-format';

/** Redraws a table of the active document's markers when they or the time format change. */
export function redrawOnMarkerChange(app: App, table: { invalidateRows(): void }, redraw: () => void): void {
  app.on('doc-change', (changed, { kind }) => {
    if (changed === app.active && (kind === 'edit' || kind === 'history')) redraw();
  });
  app.on('prefs', (key) => {
    if (!timeFormatPrefKeys.has(key)) return;
    table.invalidateRows();
    redraw();
  });
}
