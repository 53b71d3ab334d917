/** How files and tracks come into sessions. The settings keep this record in step. */
export const insertOptions = {
  /** New tracks take any colour but the last track's, in place of the next one. */
  randomColor: false,
  /** Inserted clips go down to where they lie over none. */
  avoidOverlap: false,
  /** Several files go one after the other on one track. */
  sameTrack: false,
  random: Math.random,
};
