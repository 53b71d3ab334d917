import type { Dither } from '../../audio/quantizer';
import type { MetadataRecord } from '../../audio/state';
import type { FormatSettings } from '../export/export-formats';
import type { ByteSink } from './byte-sink';
import type { MarkerData } from './decoded-audio';
import type { ForeignMetadata } from './foreign-metadata';

/** The options of a writer. It ignores what its format can't store. */
export interface WriterOptions {
  readonly sampleRate: number;
  readonly channels: number;
  /** The exact number of frames that will be written. */
  readonly frames: number;
  /** 32: float. Absent: lossy. */
  readonly bitDepth?: number;
  readonly dither?: Dither;
  readonly markers?: readonly MarkerData[];
  readonly meta?: MetadataRecord;
  /** Metadata of the original file that this program doesn't use. */
  readonly foreign?: readonly ForeignMetadata[];
  /** The sample rate of the document, if the export resamples it. */
  readonly sourceRate?: number;
  readonly settings?: FormatSettings;
  /** The destination of the encoded bytes. Default: memory. */
  readonly sink?: ByteSink;
}

/** Encodes one file. Call `init`, any number of `write`, then `finish` or `abort`. */
export interface AudioWriter {
  init?(): Promise<void>;
  /** Encodes the first `frames` samples of each channel. The arrays can be reused once it has returned. */
  write(channels: readonly Float32Array[], frames: number): void | Promise<void>;
  finish(): Blob | Promise<Blob>;
  /** Frees the resources of the writer without a file. */
  abort?(): void;
}
