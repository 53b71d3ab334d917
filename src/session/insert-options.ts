/** Options for adding files and tracks to sessions. The settings update this object. */
export const insertOptions = {
  /** New tracks get a random colour instead of the next one of the palette. */
  randomColor: false,
  /** Inserted clips go to lower tracks on which they overlap no other clip. */
  avoidOverlap: false,
  /** Several files are placed one after the other on one track. */
  sameTrack: false,
  random: Math.random,
};
