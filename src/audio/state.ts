import type { SampleChannel } from './samples';

/** What a marker is for. */
export type MarkerType = 'cue' | 'cd' | 'cart' | 'subclip';

/** A place or, with a duration, a range in the audio. Whole frames. */
export interface Marker {
  readonly id: string;
  readonly name: string;
  readonly start: number;
  readonly duration: number;
  readonly type: MarkerType;
  readonly description: string;
}

/** Text fields about the audio, by field id. Edits hand them on untouched. */
export type MetadataRecord = Readonly<Record<string, string>>;

/**
 * The contents of an audio document at one moment. An edit copies the record and replaces only what it
 * changes, so what stayed the same is the same object; dirty checks and undo stand on that.
 */
export interface AudioState {
  readonly sampleRate: number;
  /** All of the same length. */
  readonly channels: readonly SampleChannel[];
  readonly markers: readonly Marker[];
  readonly meta: MetadataRecord;
  /** Set by a conversion, and then the document's bit depth. */
  readonly bitDepth?: number;
}

export function stateLength(state: AudioState): number {
  return state.channels[0]?.length ?? 0;
}

/** Whether two states, of audio or of a session, differ in nothing but their markers. */
export function onlyMarkersChanged<State extends { markers: unknown }>(before: State, after: State): boolean {
  if (before === after || before.markers === after.markers) return false;
  const fields = new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof State>;
  fields.delete('markers');
  return [...fields].every((field) => before[field] === after[field]);
}
