import type { SpectralShape } from './shapes';

type Samples = Float32Array<ArrayBuffer>;

/** One span of an edit. Samples move to the worker, and what it wrote moves back. */
export interface SpectralEditProtocol {
  request: SpectralEdit | GapRepair;
  result: {
    /** The samples that changed, from the first one to the last. Null where none did. */
    rewritten: (RewrittenSamples | null)[];
    /** Arrays that have served, to be filled again. */
    reusable: Samples[];
  };
}

interface EditedSpan {
  module: WebAssembly.Module;
  /** The document frame of the first sample. */
  start: number;
  /** What of the span to write; around it lies what that is made from. */
  from: number;
  to: number;
}

/** Changes some frequencies. Columns lie on the same grid in every span of an edit. */
export interface SpectralEdit extends EditedSpan {
  shapes: readonly SpectralShape[];
  cols: number;
  n: number;
  hop: number;
  rate: number;
  /** Null for channels that are left alone. */
  channels: (ChangedChannel | null)[];
}

/** Rebuilds all that is to be written, and touches nothing else. */
export interface GapRepair extends EditedSpan {
  damaged: (Samples | null)[];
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

/** The arrays that travel with the channels of a span. */
export function transferableSamples(channels: readonly (ChangedChannel | null)[]): Samples[] {
  return channels.flatMap((channel) =>
    channel ? [channel.before, channel.change].filter((part) => part instanceof Float32Array) : [],
  );
}
