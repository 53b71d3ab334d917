import type { App } from '../app';

/** A section that a feature adds to a page of the Preferences dialog. */
export interface PreferenceExtension {
  /** The page's id, such as `audioHardware`. */
  category: string;
  /** May be empty. */
  title: string;
  /** Words that the search finds the section by. */
  keywords: string;
  /** Settings that belong to the section, and are reset with its page. */
  keys?: readonly string[];
  /** `shown` aborts when the section leaves the screen. */
  build(app: App, shown: AbortSignal): HTMLElement;
}

/** The sections that features have added at start-up. They come before the page's own. */
export const preferenceSections = new Set<PreferenceExtension>();
