import type { TimelinePart } from '../../timeline/timeline-view';
import type { WaveformView } from './waveform-view';

/** Whether each part of the view has to be redrawn in the next display frame. */
export type DirtyFlags = Record<TimelinePart | 'wave' | 'amp', boolean>;

/** A rectangle on the surface of the lanes, in layout pixels. `dpr` is the device pixel ratio. */
export interface LayerRect {
  x: number;
  y: number;
  width: number;
  height: number;
  dpr: number;
}

/** A band below the waveform, such as the spectral display. All members are optional. */
export interface ViewLayer {
  /** The height of the band as a fraction of the surface. */
  share?: number;
  /** Whether the band is shown. A hidden band has no height, and gets no drawing and no pointer events. */
  visible?(): boolean;
  layout?(rect: LayerRect): void;
  /** Called in every display frame. The layer decides whether to redraw. */
  draw?(dirty: Readonly<DirtyFlags>): void;
  /** Handles a pointer event. Returning true for "down" captures the gesture for the layer. */
  pointer?(event: PointerEvent, phase: 'down' | 'move' | 'up' | 'cancel'): unknown;
  /** Whether the gesture is a drag. Until then, it may be a click or a long press that opens the menu. */
  readonly started?: boolean;
  /** The CSS cursor over the band. */
  cursor?(event: PointerEvent): string | undefined;
  /**
   * Called when another document's view is shown. The layer releases its GPU resources, and redraws when it is shown
   * again.
   */
  hide?(): void;
  destroy?(): void;
}

/** Attaches a feature to each new waveform view. */
export interface ViewExtension {
  attach(view: WaveformView): void;
}
