import type { PackedGraph } from '../mix/packed-graph';
import type { SourceChunk } from '../mix/sources';

/** How the page has a graph rendered. */
export interface RenderProtocol {
  request: {
    graph: PackedGraph;
    /** Timeline frames. */
    start: number;
    end: number;
    /** For how many frames before the start effects hear the mix, so that it begins with them in full swing. */
    runIn?: number;
    /** Whether the mix is told block by block, in place of a result that holds all of it. */
    inBlocks: boolean;
    /** For graphs with effects. */
    module: WebAssembly.Module | null;
  };
  part: /** Asks for chunks of sources. `used` are the arrays of earlier ones, to be filled again. */
    | { type: 'need'; chunks: Pick<SourceChunk, 'key' | 'index'>[]; used: SourceChunk['channels'][] }
    /**
     * Rendered frames, `at` frames after the start: 2 channels, or 6 of a surround graph. The page answers when it has
     * taken them, with the arrays that it has no use for.
     */
    | { type: 'data'; at: number; channels: Float32Array<ArrayBuffer>[] }
    | { type: 'progress'; done: number; total: number };
  /** The channels of each chunk that was asked for, or of a delivery that can be filled again. */
  answer: SourceChunk['channels'][] | undefined;
  result: Float32Array<ArrayBuffer>[];
}
