import type { TimelineState } from '../core/documents/timeline-document';
import type { SampleChannel } from './samples';

/** Text fields about the audio, by field id. Edits hand them on untouched, but for one that counts samples. */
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

/**
 * Whether an edit gives the audio other samples and nothing else: no other length, and no conversion, which leaves
 * every frequency in another format.
 */
export function changesSamplesInPlace(before: AudioState, after: AudioState): boolean {
  return (
    stateLength(before) === stateLength(after) &&
    before.channels.length === after.channels.length &&
    before.sampleRate === after.sampleRate &&
    before.bitDepth === after.bitDepth &&
    before.channels.some((channel, c) => channel !== after.channels[c])
  );
}
