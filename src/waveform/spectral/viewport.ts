import type { FrequencyScale } from '../../core/ui/plot/frequency-scale';
import type { Lane } from '../view/lanes';
import type { WaveformView } from '../view/waveform-view';

/** A position of the pointer on the spectral display. */
export interface SpectralPosition {
  /** In layout pixels from the upper left corner of the display. */
  readonly x: number;
  readonly y: number;
  readonly lane: Lane;
  readonly frame: number;
  readonly frequency: number;
}

/**
 * The geometry of the spectral display, for its rulers, overlays and tools. Vertical positions are relative to its top.
 */
export interface SpectralViewport {
  readonly view: WaveformView;
  /** A lane for each channel. Empty while the display is hidden. */
  lanes(): Lane[];
  scale(): FrequencyScale;
  /** Converts a pointer event. Null: above the display. With `within`, the position is clamped to that lane. */
  positionAt(event: MouseEvent, within?: Lane): SpectralPosition | null;
}

/** The vertical position of a frequency in a lane. */
export function frequencyToY(frequency: number, { top, bottom }: Lane, scale: FrequencyScale): number {
  return bottom - scale.toFrac(frequency) * (bottom - top);
}
