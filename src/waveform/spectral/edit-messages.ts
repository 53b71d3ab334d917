import type { SpectralShape } from './shapes';

type Samples = Float32Array<ArrayBuffer>;

/** The job of editing one piece of the audio. Samples are transferred to the worker and back. */
export interface SpectralEditProtocol {
  request: SpectralEdit | GapHealing;
  result: {
    /** For each channel, the range of samples that changed. Null: unchanged. */
    rewritten: (RewrittenSamples | null)[];
    /** Arrays that are transferred back for reuse. */
    reusable: Samples[];
  };
}

interface EditedSpan {
  module: WebAssembly.Module;
  /** The document frame of the first sample. */
  start: number;
  /** The range to write, relative to `start`. The samples around it are its context. */
  from: number;
  to: number;
}

/** Changes the frequencies inside the shapes. The columns of all pieces of an edit are on the same grid. */
export interface SpectralEdit extends EditedSpan {
  shapes: readonly SpectralShape[];
  cols: number;
  n: number;
  hop: number;
  rate: number;
  /** Null: unchanged channels. */
  channels: (ChangedChannel | null)[];
}

/** Reconstructs all frequencies of the range to write. */
export interface GapHealing extends EditedSpan {
  /** The channels with the context on both sides. Null: unchanged channels. */
  samples: (Samples | null)[];
}

export interface ChangedChannel {
  before: Samples;
  change: SpectralChange;
}

/** The change inside the selection: replacement samples, a gain, or reconstruction from the surroundings. */
export type SpectralChange = Samples | number | 'heal';

export interface RewrittenSamples {
  /** The document frame of the first sample. */
  at: number;
  samples: Samples;
}

/** The sample arrays of the channels, as a list of transferables. */
export function transferableSamples(channels: readonly (ChangedChannel | null)[]): Samples[] {
  return channels.flatMap((channel) =>
    channel ? [channel.before, channel.change].filter((part) => part instanceof Float32Array) : [],
  );
}
