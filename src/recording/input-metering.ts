import type { App } from '../core/app';
import { isCancellation } from '../core/command';
import { chosenInput, releaseInput } from './audio-input';
import { captureErrorMessage } from './input-errors';

/** Switches input metering on or off: the level of the input in the Levels panel, without a recording. */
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

/** Opens the chosen input device for metering. If that fails, notifies the user and returns false. */
export async function openMeteredInput(app: App): Promise<boolean> {
  try {
    await app.engine.openInput({ deviceId: chosenInput(app.prefs) });
    return true;
  } catch (error) {
    // A recording that opens the input meanwhile cancels this request.
    if (!isCancellation(error)) app.notify(captureErrorMessage(error), { error: true });
    return false;
  }
}
