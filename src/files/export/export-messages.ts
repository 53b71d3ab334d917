import type { MetadataRecord } from '../../audio/state';
import type { ResamplerSettings } from '../../engine/resampler-settings';
import type { MarkerData } from '../formats/decoded-audio';
import type { ExportOptions } from './export-options';

/** What the export worker is to encode. It asks for the audio itself bit by bit. */
export interface ExportJob {
  /** Fitted to their format. */
  readonly options: ExportOptions;
  readonly sourceRate: number;
  /** Of the source. */
  readonly frames: number;
  /** At the rate of the file, counted from its start. */
  readonly markers: readonly MarkerData[];
  readonly meta: MetadataRecord;
  readonly resampler: ResamplerSettings;
}

/** What the page tells an export worker, which serves one job. */
export type ExportCommand =
  /** Without the DSP module, formats and rates that need it fail. */
  | { type: 'start'; module: WebAssembly.Module | null; job: ExportJob }
  /** The frames that the worker has asked for, every channel of the source. The last block fills its arrays in part. */
  | { type: 'chunk'; at: number; channels: Float32Array<ArrayBuffer>[] };

export type ExportReport =
  /** Wants the `n` frames from `at` on, and hands back the arrays of an earlier block to fill. */
  | { type: 'need'; at: number; n: number; used: Float32Array<ArrayBuffer>[] }
  /** From 0 to 1. */
  | { type: 'progress'; fraction: number }
  | { type: 'done'; blob: Blob }
  | { type: 'error'; message: string };
