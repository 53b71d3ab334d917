import type { App } from '../app';

/** A section that a feature adds to a page of the Preferences dialog. */
export interface PreferenceExtension {
  /** The page's id, such as `audioHardware`. */
  category: string;
  /** May be empty. */
  title: string;
  /** Additional search terms. */
  keywords: string;
  /** The settings of the section, which are reset with its page. */
  keys?: readonly string[];
  /** `signal` is aborted when the section is removed. */
  build(app: App, signal: AbortSignal): HTMLElement;
}

/** Sections that features add at start-up. They precede those of the page itself. */
export const preferenceSections = new Set<PreferenceExtension>();
