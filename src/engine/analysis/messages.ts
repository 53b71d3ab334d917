import type { LoudnessReadings, LoudnessResult } from './lufs-meter';

/** Samples are transferred, both to the worker and back. */
type Samples = Float32Array<ArrayBuffer>;

/** The operations of the pool's workers. */
export interface AnalysisOperations {
  /**
   * A spectrogram: a column of `fft / 2 + 1` bytes for each of `frames` windows, one every `hop` samples. Byte 0 is
   * `floor` dB and below, 255 is 0 dB and above.
   */
  columns: {
    request: { fft: number; window: number; hop: number; frames: number; samples: Samples; floor?: number };
    result: Uint8Array<ArrayBuffer>;
  };
  /** The mean level of each bin over `frames` windows, in dB. */
  average: {
    request: { size: number; window: number; hop: number; frames: number; samples: Samples };
    result: Samples;
  };
  /** A fundamental frequency for each of `frames` windows of `n` samples; 0 where there is no pitch. */
  pitch: {
    request: {
      samples: Samples;
      rate: number;
      n?: number;
      hop: number;
      frames: number;
      fmin?: number;
      fmax?: number;
      threshold?: number;
    };
    result: Samples;
  };
  open: { request: { id: number } & MeasurementOptions; result: null };
  /** Returns the processed audio, or null if the measurement doesn't change it. */
  push: { request: { id: number; channels: Samples[] }; result: Samples[] | null };
  /** Primes a measurement with the audio before the part that is measured. */
  prime: { request: { id: number; channels: Samples[] }; result: null };
  /** `next`: the audio after the measured part. Null where no such measurement is open. */
  close: { request: { id: number; next?: Samples[] }; result: MeasurementResults[MeasurementKind] | null };
  /** The loudness of the whole, from the hops of its parts. */
  join: { request: { rate: number; hops: Samples }; result: LoudnessReadings };
}

export type AnalysisOperation = keyof AnalysisOperations;

export type AnalysisWork = {
  [Op in AnalysisOperation]: { op: Op } & AnalysisOperations[Op]['request'];
}[AnalysisOperation];

export interface AnalysisProtocol {
  request: { module: WebAssembly.Module; work: AnalysisWork };
  /** Samples of a finished request, for reuse. */
  part: Samples;
  result: AnalysisOperations[AnalysisOperation]['result'];
}

interface Stream {
  rate: number;
  /** The number of channels. */
  channels: number;
}

/** The options of a streaming measurement. */
export type MeasurementOptions =
  /** Levels and counts of each channel, and the loudness. Windows never span two pieces. */
  | ({ kind: 'stats'; windowMs?: number } & Stream)
  | ({ kind: 'loudness' } & Stream)
  /** Applies a gain and optionally a limiter, and measures the result. Levels are linear. */
  | ({
      kind: 'limit';
      gain: number;
      limit?: boolean;
      ceiling?: number;
      lookMs?: number;
      releaseMs?: number;
    } & Stream);

export type MeasurementKind = MeasurementOptions['kind'];

export interface MeasurementResults {
  stats: { channels: ChannelStats[]; loudness: LoudnessResult; hops: Samples };
  /** `squares` is the sum of all squared samples. */
  loudness: { loudness: LoudnessResult; latency: number; squares: number; hops: Samples };
  /** `latency` is the delay of the returned audio, in frames. */
  limit: { loudness: LoudnessResult; latency: number };
}

/** The statistics of a channel. Levels are linear. */
export interface ChannelStats {
  min: number;
  max: number;
  sum: number;
  /** The sum of squares. */
  sq: number;
  /** Possibly clipped samples. */
  clipped: number;
  /** Samples that are not finite. */
  bad: number;
  /** The bit depth that holds every sample: 0 for silence, 32 for what needs floating point. */
  bits: number;
  /** The range, sum and number of the RMS levels of all windows. */
  rmsMin: number;
  rmsMax: number;
  rmsSum: number;
  rmsCount: number;
  frames: number;
  /** The histogram of the RMS levels, in steps of 1 dB from -120 to 0. */
  hist: Uint32Array;
}
