import type { TimelineState } from '../core/documents/timeline-document';
import type { SampleChannel } from './samples';

/** Metadata fields by id. Edits only change the time reference, which counts samples. */
export type MetadataRecord = Readonly<Record<string, string>>;

/** An immutable state of an audio document. */
export interface AudioState extends TimelineState {
  /** All of the same length. */
  readonly channels: readonly SampleChannel[];
  readonly meta: MetadataRecord;
  /** The bit depth of the document, once it was converted. */
  readonly bitDepth?: number;
}

export function stateLength(state: AudioState): number {
  return state.channels[0]?.length ?? 0;
}

/** Whether an edit changes samples, but neither the length nor the format of the audio. */
export function changesSamplesInPlace(before: AudioState, after: AudioState): boolean {
  return (
    stateLength(before) === stateLength(after) &&
    before.channels.length === after.channels.length &&
    before.sampleRate === after.sampleRate &&
    before.bitDepth === after.bitDepth &&
    before.channels.some((channel, c) => channel !== after.channels[c])
  );
}
