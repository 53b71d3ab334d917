import type { EffectsRack, RackLevels, RackSlots } from '../../effects/rack/rack';

/** What of a session the Effects Rack shows. */
export type SessionTargetKind = 'clip' | 'track';

/** Effects that the Effects Rack can edit: those of a file, or of a track or a clip in a session. */
export interface RackTarget {
  readonly kind: 'file' | SessionTargetKind;
  readonly name: string;
  /** The track: its copies have slots of the same ids. Those of clips share their effects where one follows the other. */
  readonly owner?: string;
  /** Its effects, with what it lacks as in a new rack. */
  readonly rack: EffectsRack;
  setSlots(slots: RackSlots): void;
  /** Clips have neither levels nor a switch. */
  setLevels?(levels: Partial<RackLevels>): void;
  setPower?(on: boolean): void;
  /** Takes over the slots and levels of another rack. */
  load(rack: EffectsRack): void;
}
