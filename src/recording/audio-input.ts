import type { App } from '../core/app';
import type { Prefs } from '../core/prefs';
import type { InputRequest } from '../engine/engine';
import { isDeviceMissing } from './input-errors';

/** The id of the device chosen for recording. Undefined: the system's default. */
export function chosenInput(prefs: Prefs): string | undefined {
  return prefs.get('inputDevice') || undefined;
}

/** Opens a device for a recording, or the default one where it is missing: the user wants to record now. */
export async function openInput(app: App, wish: InputRequest, signal: AbortSignal): Promise<void> {
  try {
    await app.engine.openInput(wish);
  } catch (error) {
    if (!wish.deviceId || signal.aborted || !isDeviceMissing(error)) throw error;
    app.notify('The selected input device was not found. Using the default input.');
    await app.engine.openInput({ ...wish, deviceId: undefined });
  }
}

/** Lets the device go, unless a recording or the user's metering still needs it. */
export function releaseInput(app: App): void {
  const { engine, recorder } = app;
  if (recorder?.active || app.recording || (app.inputMetering && engine.input)) return;
  app.inputMetering = false;
  engine.closeInput();
  app.meterInput?.(false);
}
