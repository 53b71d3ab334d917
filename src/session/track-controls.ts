import type { Track, TrackParameter } from './records';

export type TrackSwitch = 'mute' | 'solo' | 'arm' | 'monitor' | 'fxPower' | 'invert';

/** Values that are being changed right now. They replace those of the track and its automation. By track id. */
export type ParameterOverrides = ReadonlyMap<string, Readonly<Partial<Record<TrackParameter, number>>>>;

/** "input": a gesture that continues until a "change" or a `release`. */
export type MovePhase = 'input' | 'change';

/**
 * The faders, knobs and switches of the tracks of a session. All changes go through here, so that they can be recorded
 * as automation.
 */
export interface TrackControls {
  /** The value at a frame, including automation. Default: at the playhead. */
  value(track: Track, param: TrackParameter, frame?: number): number;
  /** Whether the control follows automation. */
  automated(track: Track, param: TrackParameter): boolean;
  set(track: string, param: TrackParameter, value: number, phase?: MovePhase): void;
  /** Ends the gesture of a control at its current value. */
  release(track: string, param: TrackParameter): void;
  /** Toggles a switch, or sets it to `on`. */
  toggle(track: string, property: TrackSwitch, on?: boolean): void;
  /** Starts recording automation with playback. */
  begin(): void;
  /** Handles a jump of the playhead. */
  jump(from: number, to: number): void;
  /** Applies jumps that have become audible. Called many times per second during playback. */
  applyJumps(): void;
  /** Ends recording at a frame, and writes the recorded values to the automation. */
  commit(end?: number): void;
}
