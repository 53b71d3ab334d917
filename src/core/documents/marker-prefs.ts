/** Marker settings that apply to all documents. They are copied from the preferences. */
export const markerPrefs = {
  /** Off: marker edits are not undone. They apply to all history entries. */
  undo: true,
  /** The name of new markers, which is followed by a number. */
  name: 'Marker',
  /** On: markers keep their positions when audio is deleted or inserted. */
  lock: false,
};
