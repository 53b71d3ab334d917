/** The message for scripts, the DSP module and other parts of the program that could not be loaded. */
export const loadFailedText =
  'What this needs could not be loaded. Check your connection, then try again or reload the page.';

/** The message for everything that browsers deny to pages without https. */
export const insecureText =
  "Opened over http, this page can't open, play, record or save files. Try its address with https://.";

const outOfMemoryText =
  'There is not enough memory for this. Close files that you no longer need, then try again.';
const notFoundText =
  'What this needs is not there. It may have been moved or deleted, or be on a drive that is not connected.';

/**
 * Messages for technical errors of browsers, threads and the DSP module. The patterns begin with the name of the error,
 * so that no file name in a message can match them.
 */
const translations: readonly [RegExp, string][] = [
  [/^AbortError/, 'Cancelled'],
  [/^Not(Found|Readable)Error/, notFoundText],
  // A script, in Chromium, Firefox and WebKit.
  [/^TypeError: .*(imported module|module script)/i, loadFailedText],
  // Anything else that is fetched.
  [/^TypeError: (failed to fetch|networkerror|load failed)/i, loadFailedText],
  [/^Error: (Local audio module|(FLAC|Sample rate) \w+ needs the DSP module)/, loadFailedText],
  [/^(Range|Internal|Worker)Error: .*(memory|allocat)/i, outOfMemoryText],
  [/^Error: Out of DSP memory/, outOfMemoryText],
];

/** The names of the program's own errors, whose messages are written for users. Errors of browsers have other names. */
const programErrorNames = ['Error', 'UserError'];

/** Returns the message that users see for any thrown value. `otherwise` is for errors without a message for users. */
export function failureText(error: unknown, otherwise = 'Something went wrong.'): string {
  if (!(error instanceof Error)) return otherwise;
  const translation = translations.find(([pattern]) => pattern.test(String(error)));
  if (translation) return translation[1];
  if (programErrorNames.includes(error.name) && error.message) return error.message;
  return globalThis.isSecureContext === false ? insecureText : otherwise;
}
