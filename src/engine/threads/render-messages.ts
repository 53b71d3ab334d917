import type { MixGraph } from '../mix/graph';
import type { SourceChunk } from '../mix/sources';

/** How the page has a graph rendered. */
export interface RenderProtocol {
  request: {
    graph: MixGraph;
    /** Timeline frames. */
    start: number;
    end: number;
    /** For graphs with effects. */
    module: WebAssembly.Module | null;
  };
  part: /** Asks for a chunk of a source. `used` are the arrays of an earlier one, to be filled again. */
    | { type: 'need'; key: string; index: number; used?: SourceChunk['channels'] }
    /**
     * Rendered frames, `at` frames after the start: 2 channels, or 6 of a surround graph. The page answers with the
     * arrays once it has copied them, for a later block, or with nothing when it keeps them.
     */
    | { type: 'data'; at: number; channels: Float32Array<ArrayBuffer>[] }
    | { type: 'progress'; done: number; total: number };
  answer: Float32Array<ArrayBuffer>[] | undefined;
}
