import type { TimelineState } from '../core/documents/timeline-document';
import type { SampleChannel } from './samples';

/** Text fields about the audio, by field id. Edits hand them on untouched. */
export type MetadataRecord = Readonly<Record<string, string>>;

/** The contents of an audio document at one moment. */
export interface AudioState extends TimelineState {
  /** All of the same length. */
  readonly channels: readonly SampleChannel[];
  readonly meta: MetadataRecord;
  /** Set by a conversion, and then the document's bit depth. */
  readonly bitDepth?: number;
}

export function stateLength(state: AudioState): number {
  return state.channels[0]?.length ?? 0;
}
