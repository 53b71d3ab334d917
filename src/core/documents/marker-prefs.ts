/** How markers behave in every document; the settings keep this record in step. */
export const markerPrefs = {
  /** Off: marker edits are no steps, they hold across undo and redo. */
  undo: true,
  /** What new markers are called, with a number behind it. */
  name: 'Marker',
  /** On: markers stay where they are while audio is deleted and inserted. */
  lock: false,
};
