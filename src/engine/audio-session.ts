/** The Audio Session API, which only Safari has so far. */
interface AudioSession {
  type: string;
}

/** The number of inputs that are open or being opened. */
let inputs = 0;

/**
 * Lets an iPhone play although its silent switch is on. Has no effect while an input is open, since the system would
 * end or mute it.
 */
export function ignoreSilentSwitch(): void {
  if (inputs === 0) setSessionType('playback');
}

/** Call it before an input is requested, and `endInputSession` once it is closed or was refused. */
export function beginInputSession(): void {
  inputs++;
  setSessionType('auto');
}

export function endInputSession(): void {
  inputs--;
}

function setSessionType(type: string): void {
  const { audioSession } = navigator as Navigator & { audioSession?: AudioSession };
  if (audioSession) audioSession.type = type;
}
