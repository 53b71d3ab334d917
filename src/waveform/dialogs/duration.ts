import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, cancelAndOk } from '../../core/ui/form';

/** Asks for a length in the current time format. Resolves to frames of the active document, or to null. */
export async function promptDuration(app: App, title: string, label: string): Promise<number | null> {
  const rate = app.active!.sampleRate;
  const field = buildElement('input', { type: 'text', value: app.formatLength(rate, rate) });
  const body = buildFields([`${label}:`, field]);
  if (!(await showDialog({ title, body, buttons: cancelAndOk }))) return null;
  const frames = app.parseLength(field.value, rate);
  if (frames > 0) return frames;
  app.notify('Enter a duration greater than zero.', { error: true });
  return null;
}
