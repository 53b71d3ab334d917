import type { LoudnessReadings, LoudnessResult } from './lufs-meter';

/** Samples of a message move to the worker, and what it answers moves back. */
type Samples = Float32Array<ArrayBuffer>;

/** What the pool's workers do, by the name of the operation. */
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
  /** Answers with the audio that the measurement has processed, if it does. */
  push: { request: { id: number; channels: Samples[] }; result: Samples[] | null };
  /** For a measurement on a later part of some audio: what comes before that part. */
  lead: { request: { id: number; channels: Samples[] }; result: null };
  /** Null where no such measurement is open. */
  close: { request: { id: number }; result: MeasurementResults[MeasurementKind] | null };
  /** The loudness of all the hops that measurements on the parts of some audio have measured. */
  join: { request: { rate: number; hops: Samples }; result: LoudnessReadings };
}

export type AnalysisOperation = keyof AnalysisOperations;

export type AnalysisWork = {
  [Op in AnalysisOperation]: { op: Op } & AnalysisOperations[Op]['request'];
}[AnalysisOperation];

export interface AnalysisProtocol {
  request: { module: WebAssembly.Module; work: AnalysisWork };
  /** Samples that have served, to be filled again. */
  part: Samples;
  result: AnalysisOperations[AnalysisOperation]['result'];
}

interface Stream {
  rate: number;
  /** How many there are. */
  channels: number;
  /** What comes is a part of some audio that goes on after it. */
  goesOn?: boolean;
}

/** How an analysis of audio that comes in pieces begins. */
export type MeasurementOptions =
  /** Levels and counts of each channel, and the loudness. Windows never span two pieces. */
  | ({ kind: 'stats'; windowMs?: number } & Stream)
  | ({ kind: 'loudness' } & Stream)
  /** Makes audio louder, held below a ceiling if wanted, and measures what comes out. Levels are linear. */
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
  /** The audio came back `latency` frames late. */
  limit: { loudness: LoudnessResult; latency: number };
}

/** What a `stats` measurement knows of a channel. Levels are linear. */
export interface ChannelStats {
  min: number;
  max: number;
  sum: number;
  /** The sum of squares. */
  sq: number;
  /** Possibly clipped samples. */
  clipped: number;
  /** Samples that are no sound numbers. */
  bad: number;
  /** The bit depth that holds every sample: 0 for silence, 32 for what needs floating point. */
  bits: number;
  /** Of the RMS levels of all windows. */
  rmsMin: number;
  rmsMax: number;
  rmsSum: number;
  rmsCount: number;
  frames: number;
  /** How many windows have which RMS level, in steps of 1 dB from -120 to 0. */
  hist: Uint32Array;
}
