export interface ResamplerSettings {
  /** From 0 to 100: a longer filter keeps more of the top of the band and lets less fold back. */
  quality: number;
  /** Whether the band ends below the new Nyquist frequency. */
  filter: boolean;
}

const settings: ResamplerSettings = { quality: 50, filter: true };

/** How this thread converts sample rates where the caller says nothing else. */
export function getResamplerSettings(): ResamplerSettings {
  return { ...settings };
}

/** Takes over what is given; a quality that is no number changes nothing. */
export function setResamplerSettings({ quality, filter }: { quality?: unknown; filter?: unknown }): void {
  if (typeof quality === 'number' && !Number.isNaN(quality)) {
    settings.quality = Math.min(100, Math.max(0, quality));
  }
  if (filter !== undefined) settings.filter = Boolean(filter);
}
