import type { App } from '../core/app';
import type { Prefs } from '../core/prefs';
import type { InputRequest } from '../engine/engine';
import { isDeviceMissing } from './input-errors';

/** The id of the device chosen for recording. Undefined: the system's default. */
export function chosenInput(prefs: Prefs): string | undefined {
  return prefs.get('inputDevice') || undefined;
}

/** Opens an input device for a recording. If it is missing, opens the default one instead of failing. */
export async function openInput(app: App, request: InputRequest, signal: AbortSignal): Promise<void> {
  try {
    await app.engine.openInput(request);
  } catch (error) {
    if (!request.deviceId || signal.aborted || !isDeviceMissing(error)) throw error;
    app.notify('The selected input device was not found. Using the default input.');
    await app.engine.openInput({ ...request, deviceId: undefined });
  }
}

/** Closes the input, unless a recording or input metering still uses it. */
export function releaseInput(app: App): void {
  const { engine, recorder } = app;
  if (recorder?.active || app.recording || (app.inputMetering && engine.input)) return;
  app.inputMetering = false;
  engine.closeInput();
  app.meterInput?.(false);
}
