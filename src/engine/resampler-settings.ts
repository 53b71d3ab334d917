export interface ResamplerSettings {
  /**
   * 0 to 100. Higher: a longer filter with a steeper cutoff, which keeps more high frequencies and has less aliasing.
   */
  quality: number;
  /**
   * Whether the stop band begins at the new Nyquist frequency. False: above it, with more high frequencies and some
   * aliasing.
   */
  filter: boolean;
}

const settings: ResamplerSettings = { quality: 50, filter: true };

/** The default settings of this thread. */
export function getResamplerSettings(): ResamplerSettings {
  return { ...settings };
}

/** Changes the given settings. A quality that is not a number is ignored. */
export function setResamplerSettings({ quality, filter }: { quality?: unknown; filter?: unknown }): void {
  if (typeof quality === 'number' && !Number.isNaN(quality)) {
    settings.quality = Math.min(100, Math.max(0, quality));
  }
  if (filter !== undefined) settings.filter = Boolean(filter);
}
