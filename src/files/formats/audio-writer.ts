import type { Dither } from '../../audio/quantizer';
import type { MetadataRecord } from '../../audio/state';
import type { FormatSettings } from '../export/export-formats';
import type { ByteSink } from './byte-sink';
import type { MarkerData } from './decoded-audio';
import type { ForeignMetadata } from './foreign-metadata';

/** What a writer is told before the first sample. What its format does not store, it leaves out. */
export interface WriterOptions {
  readonly sampleRate: number;
  readonly channels: number;
  /** Exactly as many as will be written. */
  readonly frames: number;
  /** 32 means float. Lossy formats have none. */
  readonly bitDepth?: number;
  readonly dither?: Dither;
  readonly markers?: readonly MarkerData[];
  readonly meta?: MetadataRecord;
  /** What the file is to hold that this program does not know. */
  readonly foreign?: readonly ForeignMetadata[];
  /** The rate of the document, where the export converts it. */
  readonly sourceRate?: number;
  readonly settings?: FormatSettings;
  /** Gathers the file. By default, that is in the memory. */
  readonly sink?: ByteSink;
}

/** Encodes one file from start to end: `init`, any number of `write`, then `finish` or `abort`. */
export interface AudioWriter {
  init?(): Promise<void>;
  /** Takes the first `frames` samples of each channel. They may be overwritten once it has returned. */
  write(channels: readonly Float32Array[], frames: number): void | Promise<void>;
  finish(): Blob | Promise<Blob>;
  /** Frees what the writer holds. No file comes of it. */
  abort?(): void;
}
