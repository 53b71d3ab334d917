/** What the page tells the system that its sound is for. So far only Safari listens. */
interface AudioSession {
  type: string;
}

/** Inputs that are open or being opened. */
let inputs = 0;

/**
 * Has an iPhone play although its silent switch is on, as is right for sound that somebody asked to hear. The system
 * would end or mute a microphone for that: while one is wanted, nothing changes.
 */
export function playAloud(): void {
  if (inputs === 0) setPurpose('playback');
}

/** Call it before an input is asked for, and `forgetInput` once for each when it is closed or was refused. */
export function expectInput(): void {
  inputs++;
  setPurpose('auto');
}

export function forgetInput(): void {
  inputs--;
}

function setPurpose(type: string): void {
  const { audioSession } = navigator as Navigator & { audioSession?: AudioSession };
  if (audioSession) audioSession.type = type;
}
