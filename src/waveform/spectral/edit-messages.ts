import type { SpectralShape } from './shapes';

type Samples = Float32Array<ArrayBuffer>;

/** One stretch of a spectral edit. Samples move to the worker, and what it wrote moves back. */
export interface SpectralEditProtocol {
  request: {
    module: WebAssembly.Module;
    shapes: readonly SpectralShape[];
    /** The document frame of the first sample. Columns lie on the same grid in every stretch of an edit. */
    start: number;
    cols: number;
    n: number;
    hop: number;
    rate: number;
    /** What of the stretch to write; around it lies what its spectra need. */
    from: number;
    to: number;
    /** Null for channels that are left alone. */
    channels: ({ before: Samples; change: SpectralChange } | null)[];
  };
  /** The samples that changed, from the first one to the last. Null where none did. */
  result: (RewrittenSamples | null)[];
}

/** What happens inside the selection: other samples, the old ones times a gain, or what the surroundings suggest. */
export type SpectralChange = Samples | number | 'heal';

export interface RewrittenSamples {
  /** The document frame of the first one. */
  at: number;
  samples: Samples;
}
