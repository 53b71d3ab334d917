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
    channels: (ChangedChannel | null)[];
  };
  result: {
    /** The samples that changed, from the first one to the last. Null where none did. */
    rewritten: (RewrittenSamples | null)[];
    /** Arrays that have served, to be filled again. */
    used: Samples[];
  };
}

export interface ChangedChannel {
  before: Samples;
  change: SpectralChange;
}

/** What happens inside the selection: other samples, the old ones times a gain, or what the surroundings suggest. */
export type SpectralChange = Samples | number | 'heal';

export interface RewrittenSamples {
  /** The document frame of the first one. */
  at: number;
  samples: Samples;
}

/** The arrays that travel with the channels of a stretch. */
export function samplesOf(channels: readonly (ChangedChannel | null)[]): Samples[] {
  return channels.flatMap((channel) =>
    channel ? [channel.before, channel.change].filter((part) => part instanceof Float32Array) : [],
  );
}
