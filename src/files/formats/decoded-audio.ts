import type { MetadataRecord } from '../../audio/state';
import type { Marker } from '../../core/documents/markers';

/** A marker as files hold it: its id comes with the document that takes it. */
export type MarkerData = Omit<Marker, 'id'>;

/** What a file holds, at its own rate. */
export interface DecodedAudio {
  readonly sampleRate: number;
  readonly channels: readonly Float32Array<ArrayBuffer>[];
  /** As stored: 64 for a file of 64-bit floats. */
  readonly bitDepth: number;
  readonly float: boolean;
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
}
