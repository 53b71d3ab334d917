import type { Track, TrackLevel } from './records';

export type TrackSwitch = 'mute' | 'solo' | 'arm' | 'monitor' | 'fxPower' | 'invert';

/** Levels that are being written right now, in place of what the track and its automation hold. By track. */
export type LevelOverrides = ReadonlyMap<string, Readonly<Partial<Record<TrackLevel, number>>>>;

/** Moves with the phase "input" belong to a gesture that lasts until a "change" or a `release`. */
export type MovePhase = 'input' | 'change';

/**
 * The live faders, knobs and switches of a session's tracks. Whatever moves one goes through here, so that moves are
 * written into the track's automation while that is being recorded.
 */
export interface TrackControls {
  /** Where the control stands at a frame, the playhead's by default, automation included. */
  value(track: Track, level: TrackLevel, frame?: number): number;
  /** Whether the control follows automation. */
  automated(track: Track, level: TrackLevel): boolean;
  set(track: string, level: TrackLevel, value: number, phase?: MovePhase): void;
  /** Ends the gesture of a control where it is. */
  release(track: string, level: TrackLevel): void;
  /** Turns the switch over, or to `on`. */
  toggle(track: string, property: TrackSwitch, on?: boolean): void;
  /** Playback has begun. */
  begin(): void;
  /** The mixer goes on at another frame. */
  jump(from: number, to: number): void;
  /** Keeps up with playback. Called many times a second while it runs. */
  follow(): void;
  /** Playback has ended at this frame: what was written goes into the automation. */
  commit(end?: number): void;
}
