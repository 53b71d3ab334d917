import type { TrackSwitch } from '../../session/track-controls';

/** An action that a message from the surface triggers. Strips count from 0; values are from 0 to 1. */
export type SurfaceAction =
  | { readonly kind: 'command'; id: string }
  | { readonly kind: 'fader'; strip: number; value: number }
  | { readonly kind: 'master' | 'selectedVolume' | 'selectedPan'; value: number }
  | { readonly kind: 'pan'; strip: number; delta: number }
  | { readonly kind: 'toggle'; strip: number; key: Exclude<TrackSwitch, 'monitor'> }
  | { readonly kind: 'select'; strip: number }
  /** From the touch sensor of a fader. The master fader comes after the strips. */
  | { readonly kind: 'touch'; strip: number; on: boolean }
  /** Moves the strips by a number of tracks. */
  | { readonly kind: 'bank'; delta: number };
