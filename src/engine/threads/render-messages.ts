import type { MixGraph } from '../mix/graph';
import type { SourceChunk } from '../mix/sources';

/** What the offline renderer asks of its worker, by job. */
export type RenderCommand =
  | {
      type: 'render';
      id: number;
      graph: MixGraph;
      /** Timeline frames. */
      start: number;
      end: number;
      /** For graphs with effects. */
      module: WebAssembly.Module | null;
    }
  | ({ type: 'chunk'; id: number } & SourceChunk)
  /** The arrays of a block that has been copied, for a later one. */
  | { type: 'reuse'; id: number; channels: Float32Array<ArrayBuffer>[] }
  | { type: 'cancel'; id: number };

export type RenderReport =
  /** A chunk of a source is wanted. `used` are the arrays of an earlier one, to be filled again. */
  | { type: 'need'; id: number; key: string; index: number; used?: SourceChunk['channels'] }
  /** Rendered frames, `at` frames after the start: 2 channels, or 6 of a surround graph. */
  | { type: 'data'; id: number; at: number; channels: Float32Array<ArrayBuffer>[] }
  | { type: 'progress'; id: number; done: number; total: number }
  | { type: 'done'; id: number }
  | { type: 'error'; id: number; message: string };
