import { monoMix } from '../spectra/mono-mix';
import { beatPeriod, findBeats } from './beats';
import { Decimator } from './decimate';
import {
  cepstrumSize,
  type FrameFeatures,
  frameFeatures,
  onsetEnvelope,
  pitchClasses,
} from './frame-features';
import { estimateTempo } from './tempo';

/** The beats of a piece of music and their features. Positions are frames of the source. */
export interface MusicAnalysis {
  readonly rate: number;
  readonly length: number;
  readonly bpm: number;
  /** The average length of a beat, in frames. */
  readonly period: number;
  readonly beats: Int32Array;
  /** `timbreSize` values per beat, standardized over all beats. */
  readonly timbre: Float32Array;
  /** `pitchClasses` values per beat, as a vector of length 1. */
  readonly chroma: Float32Array;
}

/** Music that is read in blocks, since a long piece would take too much memory. */
export interface MusicSource {
  readonly rate: number;
  readonly length: number;
  /** Reads a range of all channels. The arrays of `used` can be reused. */
  read(from: number, to: number, used?: MusicBlock): MusicBlock | Promise<MusicBlock>;
}

/** An array for each channel. */
export type MusicBlock = readonly Float32Array<ArrayBuffer>[];

/** The size of the timbre features of a beat: its cepstrum and its level. */
export const timbreSize = cepstrumSize + 1;

const blockFrames = 2 ** 17;
/** Blocks requested in advance, since the page may respond only once per display frame. */
const prefetchedBlocks = 12;
/**
 * Audio is decimated to the lowest rate from this one up. The features of beats need no frequencies above half of it.
 */
const minAnalysisRate = 22000;
/** The weight of onsets in the bass, which distinguish beats from off-beats. */
const bassWeight = 0.75;

/** Finds the beats of a piece of music and computes their features. Meant for a thread. */
export async function analyzeMusic(
  source: MusicSource,
  onProgress: (fraction: number) => void = () => {},
): Promise<MusicAnalysis> {
  const { rate, length } = source;
  const factor = Math.max(1, Math.floor(rate / minAnalysisRate));
  const signal = await readDecimated(source, factor, (fraction) => onProgress(0.3 * fraction));
  const features = frameFeatures(signal, rate / factor, (fraction) => onProgress(0.3 + 0.6 * fraction));
  const hop = features.hop * factor;
  const bassOnsets = onsetEnvelope(features.bassFlux);
  const onsets = onsetEnvelope(features.flux).map((onset, frame) => onset + bassWeight * bassOnsets[frame]);
  const tempo = estimateTempo(onsets, rate, hop);
  const beatFrames = findBeats(onsets, tempo.period);
  // The displayed tempo is that of the beats.
  const period = hop * (beatPeriod(beatFrames) || tempo.period);
  // An increase from one frame to the next began before the middle of the later one.
  const beats = Int32Array.from(beatFrames, (frame) => Math.max(0, Math.round((frame - 1) * hop)));
  const beatFeatures = computeBeatFeatures(features, beatFrames.map(Math.round), Math.round(period / hop));
  onProgress(1);
  return { rate, length, bpm: (60 * rate) / period, period, beats, ...beatFeatures };
}

async function readDecimated(
  { length, read }: MusicSource,
  factor: number,
  onProgress: (fraction: number) => void,
): Promise<Float32Array> {
  const signal = new Float32Array(Math.ceil(length / factor));
  const decimator = factor > 1 ? new Decimator(factor) : null;
  let filled = 0;
  const append = (samples: Float32Array) => {
    signal.set(samples.subarray(0, signal.length - filled), filled);
    filled = Math.min(signal.length, filled + samples.length);
  };
  const pieces = Math.ceil(length / blockFrames);
  const request = (piece: number, used?: MusicBlock) =>
    read(piece * blockFrames, Math.min(length, (piece + 1) * blockFrames), used);
  const requests = Array.from({ length: Math.min(pieces, prefetchedBlocks) }, (_, piece) => request(piece));
  for (let piece = 0; piece < pieces; piece++) {
    const samples = await requests.shift()!;
    const mono = monoMix(samples);
    append(decimator?.process(mono) ?? mono);
    if (piece + prefetchedBlocks < pieces) requests.push(request(piece + prefetchedBlocks, samples));
    onProgress((piece + 1) / pieces);
  }
  if (decimator) append(decimator.finish());
  return signal;
}

function computeBeatFeatures(
  features: FrameFeatures,
  beats: readonly number[],
  lastLength: number,
): Pick<MusicAnalysis, 'timbre' | 'chroma'> {
  const timbre = new Float32Array(beats.length * timbreSize);
  const chroma = new Float32Array(beats.length * pitchClasses);
  beats.forEach((start, beat) => {
    const end = beats[beat + 1] ?? Math.min(features.frames, start + lastLength);
    const count = Math.max(1, end - start);
    const timbreOfBeat = timbre.subarray(beat * timbreSize, (beat + 1) * timbreSize);
    const chromaOfBeat = chroma.subarray(beat * pitchClasses, (beat + 1) * pitchClasses);
    for (let frame = start; frame < start + count; frame++) {
      for (let k = 0; k < cepstrumSize; k++)
        timbreOfBeat[k] += features.ceps[frame * cepstrumSize + k] / count;
      timbreOfBeat[cepstrumSize] += features.level[frame] / count;
      for (let k = 0; k < pitchClasses; k++) chromaOfBeat[k] += features.chroma[frame * pitchClasses + k];
    }
    const size = Math.hypot(...chromaOfBeat);
    if (size > 1e-9) for (let k = 0; k < pitchClasses; k++) chromaOfBeat[k] /= size;
  });
  if (beats.length > 1) for (let k = 0; k < timbreSize; k++) standardize(timbre, k, timbreSize);
  return { timbre, chroma };
}

/** Standardizes every `stride`-th value from `first` on, to a mean of 0 and a standard deviation of 1. */
function standardize(values: Float32Array, first: number, stride: number): void {
  const count = values.length / stride;
  let sum = 0;
  for (let i = first; i < values.length; i += stride) sum += values[i];
  const mean = sum / count;
  let squares = 0;
  for (let i = first; i < values.length; i += stride) squares += (values[i] - mean) ** 2;
  const deviation = Math.sqrt(squares / count) || 1;
  for (let i = first; i < values.length; i += stride) values[i] = (values[i] - mean) / deviation;
}
