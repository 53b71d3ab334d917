import { monoMix } from '../spectra/mono-mix';
import { findBeats, usualLength } from './beats';
import { Decimator } from './decimate';
import {
  cepstrumSize,
  type FrameFeatures,
  frameFeatures,
  onsetEnvelope,
  pitchClasses,
} from './frame-features';
import { estimateTempo } from './tempo';

/** The beats of a piece of music and what each sounds like. Positions are frames of the source. */
export interface MusicAnalysis {
  readonly rate: number;
  readonly length: number;
  readonly bpm: number;
  /** The usual length of a beat. */
  readonly period: number;
  readonly beats: Int32Array;
  /** `timbreSize` values a beat, each with a mean of 0 and a deviation of 1 over all beats. */
  readonly timbre: Float32Array;
  /** `pitchClasses` values a beat, of unit length together. */
  readonly chroma: Float32Array;
}

/** Music that is read piece by piece, since a long one would not fit into memory as it is. */
export interface MusicSource {
  readonly rate: number;
  readonly length: number;
  /** Its channels from one frame up to another. What was read before and has served may be filled again. */
  read(from: number, to: number, used?: MusicPiece): MusicPiece | Promise<MusicPiece>;
}

/** An array a channel. */
export type MusicPiece = readonly Float32Array<ArrayBuffer>[];

/** How many values describe the timbre of a beat: its cepstrum and its level. */
export const timbreSize = cepstrumSize + 1;

const pieceFrames = 2 ** 17;
/** Asked for in advance: the page may answer only once a display frame. */
const piecesAhead = 12;
/** Higher rates are thinned out: what tells beats apart lies below half of this. */
const enoughRate = 22000;
/** How much the lowest octaves count beside onsets of any kind: they tell a beat from what lies between two. */
const thumpWeight = 0.75;

/** Finds the beats of a piece of music and describes them. Meant for a thread. */
export async function analyzeMusic(
  source: MusicSource,
  onProgress: (fraction: number) => void = () => {},
): Promise<MusicAnalysis> {
  const { rate, length } = source;
  const factor = Math.max(1, Math.floor(rate / enoughRate));
  const signal = await readThinned(source, factor, (fraction) => onProgress(0.3 * fraction));
  const features = frameFeatures(signal, rate / factor, (fraction) => onProgress(0.3 + 0.6 * fraction));
  const hop = features.hop * factor;
  const thumps = onsetEnvelope(features.thump);
  const accents = onsetEnvelope(features.flux).map((onset, frame) => onset + thumpWeight * thumps[frame]);
  const tempo = estimateTempo(accents, rate, hop);
  const found = findBeats(accents, tempo.period);
  // The tempo that people see is that of the beats.
  const period = hop * (usualLength(found) || tempo.period);
  // What a frame gained over the one before it began before its middle.
  const beats = Int32Array.from(found, (frame) => Math.max(0, Math.round((frame - 1) * hop)));
  const described = describeBeats(features, found.map(Math.round), Math.round(period / hop));
  onProgress(1);
  return { rate, length, bpm: (60 * rate) / period, period, beats, ...described };
}

async function readThinned(
  { length, read }: MusicSource,
  factor: number,
  onProgress: (fraction: number) => void,
): Promise<Float32Array> {
  const signal = new Float32Array(Math.ceil(length / factor));
  const decimator = factor > 1 ? new Decimator(factor) : null;
  let filled = 0;
  const take = (samples: Float32Array) => {
    signal.set(samples.subarray(0, signal.length - filled), filled);
    filled = Math.min(signal.length, filled + samples.length);
  };
  const pieces = Math.ceil(length / pieceFrames);
  const ask = (piece: number, used?: MusicPiece) =>
    read(piece * pieceFrames, Math.min(length, (piece + 1) * pieceFrames), used);
  const coming = Array.from({ length: Math.min(pieces, piecesAhead) }, (_, piece) => ask(piece));
  for (let piece = 0; piece < pieces; piece++) {
    const samples = await coming.shift()!;
    const mono = monoMix(samples);
    take(decimator?.process(mono) ?? mono);
    if (piece + piecesAhead < pieces) coming.push(ask(piece + piecesAhead, samples));
    onProgress((piece + 1) / pieces);
  }
  if (decimator) take(decimator.finish());
  return signal;
}

function describeBeats(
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

/** Gives every `stride`-th value from `first` on a mean of 0 and a deviation of 1. */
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
