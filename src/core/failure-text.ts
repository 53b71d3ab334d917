/** For a part of the program that did not come, such as a script or the DSP module. */
export const notLoaded = 'What this needs could not be loaded. Check your connection, then try again.';

const noMemory = 'There is not enough memory for this. Close files that you no longer need, then try again.';
const notThere =
  'What this needs is not there. It may have been moved or deleted, or be on a drive that is not connected.';

/**
 * What browsers, threads and the DSP module say in words for programmers. Patterns begin with the error's name, so that
 * no file can have a name that fits.
 */
const translations: readonly [RegExp, string][] = [
  [/^AbortError/, 'Cancelled'],
  [/^Not(Found|Readable)Error/, notThere],
  // A script, in Chromium, Firefox and WebKit.
  [/^TypeError: .*(imported module|module script)/i, notLoaded],
  // Anything else that is fetched.
  [/^TypeError: (failed to fetch|networkerror|load failed)/i, notLoaded],
  [/^Error: (Local audio module|(FLAC|Sample rate) \w+ needs the DSP module)/, notLoaded],
  [/^(Range|Internal|Worker)Error: .*(memory|allocat)/i, noMemory],
  [/^Error: Out of DSP memory/, noMemory],
];

/** The program's own errors are written for people. Those of browsers have other names. */
const ownNames = ['Error', 'UserError'];

/** What to tell people of a failure, whatever has thrown it. `otherwise` stands for what has no words for them. */
export function failureText(error: unknown, otherwise = 'Something went wrong.'): string {
  if (!(error instanceof Error)) return otherwise;
  const translation = translations.find(([pattern]) => pattern.test(String(error)));
  return translation?.[1] ?? ((ownNames.includes(error.name) && error.message) || otherwise);
}
