import type { Marker } from '../core/documents/markers';
import type { SampleChannel } from './samples';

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
