/** For a part of the program that did not come, such as a script or the DSP module. */
export const notLoaded = 'What this needs could not be loaded. Check your connection, then try again.';

/** What browsers, threads and the DSP module say in words for programmers. */
const translations: readonly [RegExp, string][] = [
  [/^AbortError/, 'Cancelled'],
  [
    /imported module|module script failed|failed to fetch|load failed|networkerror|dsp module|module unavail/i,
    notLoaded,
  ],
  [
    /out of (dsp )?memory|allocation failed/i,
    'There is not enough memory for this. Close files that you no longer need, then try again.',
  ],
  [
    /^Not(Found|Readable)Error/,
    'What this needs is not there. It may have been moved or deleted, or be on a drive that is not connected.',
  ],
];

/** The program's own errors are written for people. Those of browsers have other names. */
const ownNames = ['Error', 'UserError'];

/** What to tell people of a failure, whatever has thrown it. `otherwise` stands for what has no words for them. */
export function failureText(error: unknown, otherwise = 'Something went wrong.'): string {
  if (!(error instanceof Error)) return otherwise;
  const translation = translations.find(([pattern]) => pattern.test(String(error)));
  return translation?.[1] ?? ((ownNames.includes(error.name) && error.message) || otherwise);
}
