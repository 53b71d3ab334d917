import type { SampleChannel } from '../../audio/samples';
import type { MetadataRecord } from '../../audio/state';
import type { Marker } from '../../core/documents/markers';

/** A marker without an id, which only documents assign. */
export type MarkerData = Omit<Marker, 'id'>;

/** A problem of a file that could still be opened. */
export type FileFlaw =
  /** Damaged parts were replaced by silence. */
  | 'damaged'
  /** Its end is missing. */
  | 'incomplete'
  | 'more tracks'
  /** The header declares less audio than there is. All of it was opened. */
  | 'longer than declared'
  /** There is data after the declared end that may not be audio. It was left out. */
  | 'trailing data';

/** The decoded content of a file, at its own sample rate. */
export interface DecodedAudio {
  readonly sampleRate: number;
  readonly channels: readonly Float32Array<ArrayBuffer>[];
  /** The bit depth in the file, such as 64 for 64-bit floats. */
  readonly bitDepth: number;
  readonly float: boolean;
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  readonly flaw?: FileFlaw;
}

/** The properties of a file without its samples. */
export interface FileFacts extends Omit<DecodedAudio, 'channels'> {
  /** The file extension of the format. */
  readonly format: string;
}

/** A decoded file with channels for a document. */
export interface OpenedAudio extends FileFacts {
  readonly channels: SampleChannel[];
}

export interface DecodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}
