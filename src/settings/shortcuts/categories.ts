/*
 * Sorts shortcuts and commands for display, from fixed tables. One part finds the action that an
 * editor itself gives to a shortcut; the other derives a category from a command's id and groups
 * entries by it.
 */
import { normalizeShortcut } from '../../core/shortcuts';

interface EditorKey {
  readonly panel: string;
  readonly label: string;
}

/** Keys that the editors handle themselves while they have the focus. */
const editorKeys: Readonly<Record<string, EditorKey>> = {
  Escape: { panel: 'Editor', label: 'Clear Selection' },
  'Shift+ArrowLeft': { panel: 'Editor', label: 'Extend Selection Left' },
  'Shift+ArrowRight': { panel: 'Editor', label: 'Extend Selection Right' },
  'Alt+ArrowLeft': { panel: 'Waveform Editor', label: 'Move Playhead One Sample Left' },
  'Alt+ArrowRight': { panel: 'Waveform Editor', label: 'Move Playhead One Sample Right' },
  Tab: { panel: 'Multitrack Editor', label: 'Focus Next Clip' },
  'Shift+Tab': { panel: 'Multitrack Editor', label: 'Focus Previous Clip' },
};

/**
 * Normalized like the argument of `editorKeyFor`, so the spelling in the table above doesn't
 * matter.
 */
const editorKeysByShortcut = new Map(
  Object.entries(editorKeys).map(([shortcut, editorKey]) => [normalizeShortcut(shortcut), editorKey]),
);

export function editorKeyFor(shortcut: string): EditorKey | undefined {
  return editorKeysByShortcut.get(normalizeShortcut(shortcut));
}

/**
 * Exceptions for single commands, which are looked up before the area.
 */
const categoriesById: Readonly<Record<string, string>> = {
  'edit.preferences': 'Preferences',
  'edit.keyboardShortcuts': 'Preferences',
  'transport.meterInput': 'Metering',
  'spectral.brushSmaller': 'Tools',
  'spectral.brushLarger': 'Tools',
  'spectral.opacityDown': 'Tools',
  'spectral.opacityUp': 'Tools',
  'fx.analysis': 'Analysis',
};

/** Categories of command ids by their first part, if that is not the category's name. */
const categoriesByArea: Readonly<Record<string, string>> = {
  channel: 'Edit',
  export: 'File',
  fav: 'Favorites',
  fx: 'Effects',
  gen: 'Effects',
  marker: 'Edit',
  meter: 'Metering',
  mt: 'Multitrack',
  prefs: 'Preferences',
  snap: 'Edit',
  spectral: 'View',
  status: 'View',
  theme: 'View',
  tool: 'Tools',
  video: 'Multitrack',
  zero: 'Edit',
};

/** The category of a command. */
export function commandCategory(id: string): string {
  // Goes from the specific to the general: `fx.analysis` has its own entry and gives `Analysis`,
  // other `fx` ids give `Effects`, and an area without an entry is capitalized, so
  // `file.importSettings` gives `File`. The id must not start with a dot or be empty, as the area
  // needs a first letter.
  const [area] = id.split('.');
  return categoriesById[id] ?? categoriesByArea[area] ?? area[0].toUpperCase() + area.slice(1);
}

/** Groups entries by category. Keeps the order of both. */
export function groupByCategory<Entry extends { readonly category: string }>(
  entries: readonly Entry[],
): Map<string, Entry[]> {
  const groups = new Map<string, Entry[]>();
  // Setting an existing key of a `Map` keeps its place, so categories stay in the order of their
  // first entry: Edit, View, Edit gives Edit with two entries, then View.
  for (const entry of entries) groups.set(entry.category, [...(groups.get(entry.category) ?? []), entry]);
  return groups;
}
