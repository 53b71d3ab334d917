/** Where DeNoise and DeReverb work most. */
export const focusOptions = [
  'All frequencies',
  'Low frequencies',
  'Mid frequencies',
  'High frequencies',
  'Low and high frequencies',
];
