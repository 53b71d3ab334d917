import type { FrequencyScale } from '../../core/ui/plot/frequency-scale';
import type { Lane } from '../view/lanes';
import type { WaveformView } from '../view/waveform-view';

/** Where the pointer is on the spectral display. */
export interface SpectralPosition {
  /** Layout pixels from the upper left corner of the band. */
  readonly x: number;
  readonly y: number;
  readonly lane: Lane;
  readonly frame: number;
  readonly frequency: number;
}

/** The spectral display as its rulers and tools know it. All heights count from its own top. */
export interface SpectralViewport {
  readonly view: WaveformView;
  /** One for each channel; none while the band is hidden. */
  lanes(): Lane[];
  scale(): FrequencyScale;
  /** Null above the band. With a lane, the nearest place in that one. */
  positionAt(event: MouseEvent, within?: Lane): SpectralPosition | null;
}

/** The height at which a frequency lies within a lane. */
export function frequencyToY(frequency: number, { top, bottom }: Lane, scale: FrequencyScale): number {
  return bottom - scale.toFrac(frequency) * (bottom - top);
}
