import type { MetadataRecord } from '../../audio/state';
import type { ResamplerSettings } from '../../engine/resampler-settings';
import type { MarkerData } from '../formats/decoded-audio';
import type { AudioPiece, EncodedPiece } from '../formats/encoding-queue';
import type { ForeignMetadata } from '../formats/foreign-metadata';
import type { LossyFormatId } from '../formats/replace-tags';
import type { ExportOptions } from './export-options';
import type { ResampleSpan } from './resample-span';

/** The job of an export worker. It requests the audio in blocks. */
export interface ExportJob {
  /** Already adapted to the format. */
  readonly options: ExportOptions;
  readonly sourceRate: number;
  /** The number of source frames. */
  readonly frames: number;
  /** The part of the resampled frames that goes to the file. Absent: all. */
  readonly trim?: Pick<ResampleSpan, 'first' | 'frames'>;
  /** Positions in frames of the file. */
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  /** Omitted if the options exclude metadata. */
  readonly foreign?: readonly ForeignMetadata[];
  readonly resampler: ResamplerSettings;
  /** The name of the temporary file to write to. Null: encode in memory. */
  readonly tempFile?: string | null;
}

/** The messages between the page and an export worker. */
export interface ExportProtocol {
  /** Without the DSP module, formats and rates that need it fail. */
  request: { module: WebAssembly.Module | null; job: ExportJob };
  part: /** Requests `n` frames from `at` on. Returns the arrays of an earlier block for reuse. */
    | { type: 'need'; at: number; n: number; used: Float32Array<ArrayBuffer>[] }
    /** Requests the encoding of a piece. */
    | { type: 'encode'; piece: AudioPiece }
    /** From 0 to 1. */
    | { type: 'progress'; fraction: number };
  /** The samples of each source channel, where the last block only fills a part of its arrays; or the encoded piece. */
  answer: Float32Array<ArrayBuffer>[] | EncodedPiece;
  result: Blob;
}

/** Requests to the threads that encode pieces of all files. */
export interface EncodeProtocol {
  request: { module: WebAssembly.Module | null; piece: AudioPiece };
  result: EncodedPiece;
}

/** Replaces the tags of a lossy file without encoding it again. Null: not possible for this file. */
export interface RetagProtocol {
  request: {
    file: Blob;
    format: LossyFormatId;
    meta: MetadataRecord;
    foreign: readonly ForeignMetadata[];
  };
  result: Blob | null;
}
