import type { EffectsRack, RackLevels, RackSlots } from '../../effects/rack/rack';

/** The part of a session whose effects are edited. */
export type SessionTargetKind = 'clip' | 'track';

/** The edited effects: those of a file, or of a track or a clip in a session. */
export interface RackTarget {
  readonly kind: 'file' | SessionTargetKind;
  readonly name: string;
  /**
   * The id of the track, since copies of a track have slots with the same ids. Undefined for clips: consecutive ones
   * with the same effects share them.
   */
  readonly owner?: string;
  /** The rack. Properties that the target doesn't have are defaults. */
  readonly rack: EffectsRack;
  setSlots(slots: RackSlots): void;
  /** Undefined for clips, which have neither levels nor a power switch. */
  setLevels?(levels: Partial<RackLevels>): void;
  setPower?(on: boolean): void;
  /** Loads the slots and levels of another rack. */
  load(rack: EffectsRack): void;
}
