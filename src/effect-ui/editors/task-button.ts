import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';

/** Does what a button asks for, with the button off meanwhile. A failure is told, with these words if it has none. */
export async function runWithButton(
  app: App,
  button: HTMLButtonElement,
  task: () => unknown,
  failure = 'Something went wrong.',
): Promise<void> {
  button.disabled = true;
  try {
    await task();
  } catch (error) {
    if (!isCancellation(error)) {
      app.notify((error instanceof Error && error.message) || failure, { error: true });
    }
  } finally {
    button.disabled = false;
  }
}
