const blocked =
  'Microphone access was blocked. Allow access to the microphone for this site in your browser settings, ' +
  'then try again.';
const busy = 'The audio input is in use by another application or could not be started.';

const messages = new Map([
  ['NotAllowedError', blocked],
  ['SecurityError', blocked],
  ['NotFoundError', 'No microphone or audio input was found. Connect an input device and try again.'],
  ['NotReadableError', busy],
  ['AbortError', busy],
  [
    'OverconstrainedError',
    'The selected input device is no longer available. Choose another in Preferences > Audio Hardware.',
  ],
]);

/** Returns the message for the user when the audio input could not be opened. */
export function captureErrorMessage(error: unknown): string {
  const { name = '', message } = error as Partial<Error>;
  const known = messages.get(name);
  if (known) return known;
  if (!navigator.mediaDevices?.getUserMedia) {
    return 'Recording needs a secure (https) connection and a browser with microphone support.';
  }
  return message || 'The audio input could not be opened.';
}

/** Whether the input could not be opened because the requested device is missing. */
export function isDeviceMissing(error: unknown): boolean {
  return ['NotFoundError', 'OverconstrainedError'].includes((error as Partial<Error>).name ?? '');
}
