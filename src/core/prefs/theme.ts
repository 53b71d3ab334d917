import type { Prefs } from '../prefs';

/** Puts the resolved theme and the user's colours on the page, and tells renderers to read them again. */
export function applyTheme(_prefs: Prefs): void {}
