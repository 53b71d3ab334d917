import type { TimelinePart } from '../../timeline/timeline-view';
import type { WaveformView } from './waveform-view';

/** What is out of date and must be drawn again at the next display frame. */
export type DirtyFlags = Record<TimelinePart | 'wave' | 'amp', boolean>;

/** A place within the lanes surface, in layout pixels. `dpr` is device pixels per layout pixel. */
export interface LayerRect {
  x: number;
  y: number;
  width: number;
  height: number;
  dpr: number;
}

/** A band below the waveform, such as the spectral display. Everything is optional. */
export interface ViewLayer {
  /** The part of the surface's height that the band takes. */
  share?: number;
  /** False hides the band: it gets no height, no drawing and no pointer. */
  visible?(): boolean;
  layout?(rect: LayerRect): void;
  /** Called every frame; the layer decides whether there is anything to paint. */
  draw?(dirty: Readonly<DirtyFlags>): void;
  /** A true answer to "down" gives the rest of the gesture to the layer. */
  pointer?(event: PointerEvent, phase: 'down' | 'move' | 'up' | 'cancel'): unknown;
  /** False while that gesture may still become a click, and a finger that rests asks for the menu. */
  readonly started?: boolean;
  /** The pointer's shape over the band. */
  cursor?(event: PointerEvent): string | undefined;
  /** Another view is on the stage: the layer gives back what it holds of the GPU, and draws anew when it returns. */
  hide?(): void;
  destroy?(): void;
}

/** How a feature attaches to every waveform view. */
export interface ViewExtension {
  attach(view: WaveformView): void;
}
