import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';

/** Does what a button asks for, with the button off meanwhile. A failure is told, with these words if it has none. */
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
