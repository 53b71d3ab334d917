import type { App } from '../core/app';
import { isCancellation } from '../core/command';
import { chosenInput, releaseInput } from './audio-input';
import { captureErrorMessage } from './input-errors';

/** Opens the input to watch its level in the Levels panel, or ends that. */
export async function toggleInputMetering(app: App): Promise<void> {
  if (app.inputMetering) {
    app.inputMetering = false;
    releaseInput(app);
  } else {
    const isOpen = app.recorder?.active || app.recording;
    if (!isOpen && !(await openMeteredInput(app))) return;
    app.inputMetering = true;
    app.meterInput?.(true);
    app.dock?.openPanel('levels', { focus: false });
  }
  app.emit('transport', 'metering');
}

/** Opens the chosen device to meter it. Tells the user when it cannot be had. */
export async function openMeteredInput(app: App): Promise<boolean> {
  try {
    await app.engine.openInput({ deviceId: chosenInput(app.prefs) });
    return true;
  } catch (error) {
    // A recording that wants the input meanwhile gets it.
    if (!isCancellation(error)) app.notify(captureErrorMessage(error), { error: true });
    return false;
  }
}
