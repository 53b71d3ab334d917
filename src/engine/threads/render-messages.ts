import type { PackedGraph } from '../mix/packed-graph';
import type { SourceChunk } from '../mix/sources';

/** The protocol of offline rendering. */
export interface RenderProtocol {
  request: {
    graph: PackedGraph;
    /** Timeline frames. */
    start: number;
    end: number;
    /** Pre-roll: the number of frames before the start that effects process, so that they have settled. */
    preRoll?: number;
    /** Whether the mix is sent in `data` messages. The result is empty then. */
    inBlocks: boolean;
    /** For graphs with effects. */
    module: WebAssembly.Module | null;
  };
  part: /** Requests source chunks. `used` are arrays of earlier ones, for reuse. */
    | { type: 'need'; chunks: Pick<SourceChunk, 'key' | 'index'>[]; used: SourceChunk['channels'][] }
    /**
     * Rendered audio, `at` frames after the start, with 2 channels or 6 for surround. The page answers once it has
     * processed it, with arrays for reuse.
     */
    | { type: 'data'; at: number; channels: Float32Array<ArrayBuffer>[] }
    | { type: 'progress'; done: number; total: number };
  /** For `need`: the channels of each chunk. For `data`: arrays for reuse. */
  answer: SourceChunk['channels'][] | undefined;
  result: Float32Array<ArrayBuffer>[];
}
