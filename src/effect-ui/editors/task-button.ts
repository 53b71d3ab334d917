import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';

/**
 * Runs the task of a button, which is disabled meanwhile. Notifies the user of errors, with `failure` as the fallback
 * message.
 */
export async function runWithButton(
  app: App,
  button: HTMLButtonElement,
  task: () => unknown,
  failure?: string,
): Promise<void> {
  button.disabled = true;
  try {
    await task();
  } catch (error) {
    if (!isCancellation(error)) {
      app.notify(failureText(error, failure), { error: true });
    }
  } finally {
    button.disabled = false;
  }
}
