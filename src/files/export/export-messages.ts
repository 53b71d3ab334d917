import type { MetadataRecord } from '../../audio/state';
import type { ResamplerSettings } from '../../engine/resampler-settings';
import type { MarkerData } from '../formats/decoded-audio';
import type { ForeignPart } from '../formats/foreign-parts';
import type { LossyFormatId } from '../formats/replace-tags';
import type { PackedPiece, SoundPiece } from '../formats/sound-piece';
import type { ConvertedSpan } from './converted-span';
import type { ExportOptions } from './export-options';

/** What the export worker is to encode. It asks for the audio itself bit by bit. */
export interface ExportJob {
  /** Fitted to their format. */
  readonly options: ExportOptions;
  readonly sourceRate: number;
  /** Of the source. */
  readonly frames: number;
  /** Which frames make the file, at its rate. All of them unless told otherwise. */
  readonly taken?: Pick<ConvertedSpan, 'first' | 'frames'>;
  /** At the rate of the file, counted from its start. */
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  /** Left out like the metadata. */
  readonly foreign?: readonly ForeignPart[];
  readonly resampler: ResamplerSettings;
  /** The name of the draft that the file lies in. Null: it lies in the memory. */
  readonly draft?: string | null;
}

/** How the page has a file encoded. */
export interface ExportProtocol {
  /** Without the DSP module, formats and rates that need it fail. */
  request: { module: WebAssembly.Module | null; job: ExportJob };
  part: /** Asks for the `n` frames from `at` on, and hands back the arrays of an earlier block to fill. */
    | { type: 'need'; at: number; n: number; used: Float32Array<ArrayBuffer>[] }
    /** Asks for a piece of the file to be packed. */
    | { type: 'pack'; piece: SoundPiece }
    /** From 0 to 1. */
    | { type: 'progress'; fraction: number };
  /** Every channel of the source, whose last block fills its arrays in part; or the packed piece. */
  answer: Float32Array<ArrayBuffer>[] | PackedPiece;
  result: Blob;
}

/** The threads that pack the pieces of all files. */
export interface PackProtocol {
  request: { module: WebAssembly.Module | null; piece: SoundPiece };
  result: PackedPiece;
}

/** How a file of a format that loses sound gets other texts. Null where it has to be encoded anew. */
export interface RetagProtocol {
  request: {
    file: Blob;
    format: LossyFormatId;
    meta: MetadataRecord;
    foreign: readonly ForeignPart[];
  };
  result: Blob | null;
}
