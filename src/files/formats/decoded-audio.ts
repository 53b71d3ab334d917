import type { SampleChannel } from '../../audio/samples';
import type { MetadataRecord } from '../../audio/state';
import type { Marker } from '../../core/documents/markers';

/** A marker as files hold it: its id comes with the document that takes it. */
export type MarkerData = Omit<Marker, 'id'>;

/** What users must know of a file that opens: why it is not all there, or has more than it says. */
export type FileFlaw =
  /** Some of it is silent. */
  | 'damaged'
  /** Its end is missing. */
  | 'incomplete'
  | 'more tracks'
  /** Its header is older than the end of its sound. */
  | 'longer than declared'
  /** The same, and what follows may be no sound. It was left out. */
  | 'trailing data';

/** What a file holds, at its own rate. */
export interface DecodedAudio {
  readonly sampleRate: number;
  readonly channels: readonly Float32Array<ArrayBuffer>[];
  /** As stored: 64 for a file of 64-bit floats. */
  readonly bitDepth: number;
  readonly float: boolean;
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  readonly flaw?: FileFlaw;
}

/** What a file says about its samples, which come separately. */
export interface FileFacts extends Omit<DecodedAudio, 'channels'> {
  /** An extension, as documents remember where they came from. */
  readonly format: string;
}

/** What was opened, as documents hold it. */
export interface OpenedAudio extends FileFacts {
  readonly channels: SampleChannel[];
}

export interface DecodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}
