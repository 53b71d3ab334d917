import type { App } from '../../core/app';
import { promptText } from '../../core/ui/dialog';

/**
 * Asks for a duration in the current time format. Resolves to frames of the active document, or to null if cancelled.
 */
export async function promptDuration(app: App, title: string, label: string): Promise<number | null> {
  const rate = app.active!.sampleRate;
  const parse = (text: string) => app.parseLength(text, rate);
  const text = await promptText({
    title,
    label: `${label}:`,
    value: app.formatLength(rate, rate),
    validate: (typed) => (parse(typed) > 0 ? null : 'Enter a duration greater than zero.'),
  });
  return text === null ? null : parse(text);
}
