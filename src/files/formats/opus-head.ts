import { viewOf } from './bytes';

/** Opus counts at this rate, whatever rate the recording had. */
export const opusRate = 48000;

const preSkipAt = 10;

/** Frames that the encoder put before the sound, from the header that describes an Opus stream. */
export function opusPreSkip(head: Uint8Array): number {
  return viewOf(head).getUint16(preSkipAt, true);
}

/** The same header for a decoder that is not to cut anything off. */
export function withoutPreSkip(head: Uint8Array): Uint8Array {
  return head.slice().fill(0, preSkipAt, preSkipAt + 2);
}
