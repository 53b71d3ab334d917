import type { SampleChannel } from '../../audio/samples';
import { type AudioState, changesSamplesInPlace, stateLength } from '../../audio/state';
import { cancellation } from '../../core/command';
import { runConcurrently } from '../../core/run-concurrently';
import { createYielder } from '../../core/yielder';
import { compileDspModule } from '../../engine/dsp';
import { ArrayPool } from '../../engine/threads/array-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import { type SpectralChange, type SpectralEdit, transferableSamples } from './edit-messages';
import { getEditThreads } from './edit-threads';
import { type MaskPlan, spectralMaskPlan } from './mask';
import type { SpectralSelection } from './shapes';

type Samples = Float32Array<ArrayBuffer>;

/** A change of the selected frequencies: a gain, or a function that processes a copy of the samples. */
export type SpectralProcessor = number | ((samples: Samples, channel: number, start: number) => Samples);

export interface SpectralEditOptions {
  /** Limits the edit to these frames, if the others aren't needed. */
  range?: readonly [start: number, end: number];
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Reads the samples of one piece of the edit. */
type ReadSamples = (channel: SampleChannel, start: number) => Samples;

/** The number of frames that one job writes. Healing gets longer pieces, since it also reads their surroundings. */
const pieceFrames = 2 ** 17;
const healPieceFrames = 2 ** 21;
/** Limits the memory that samples take. */
const maxConcurrentJobs = 6;

/** Processes only the selected frequencies. Returns the same state if nothing changes. */
export function applyWithinSpectralSelection(
  state: AudioState,
  selection: SpectralSelection,
  processor: SpectralProcessor,
  options?: SpectralEditOptions,
): Promise<AudioState> {
  const change = (channel: number, before: Samples, start: number) =>
    typeof processor === 'number' ? processor : processor(before.slice(), channel, start);
  return editSpectrum(state, selection, pieceFrames, change, options);
}

/** Reconstructs the selected frequencies from the sound around them. */
export function spectralHeal(
  state: AudioState,
  selection: SpectralSelection,
  options?: SpectralEditOptions,
): Promise<AudioState> {
  return editSpectrum(state, selection, healPieceFrames, () => 'heal', options);
}

/** Restricts an edit to the selected frequencies. Its changes of markers and metadata are kept. */
export async function restrictEditToSpectralSelection(
  before: AudioState,
  after: AudioState,
  selection: SpectralSelection,
  options?: SpectralEditOptions,
): Promise<AudioState> {
  if (!changesSamplesInPlace(before, after)) return after;
  const processed = (c: number, _: Samples, start: number, read: ReadSamples) =>
    after.channels[c] === before.channels[c] ? null : read(after.channels[c], start);
  const restricted = await editSpectrum(before, selection, pieceFrames, processed, options);
  const onlySamples = after.markers === before.markers && after.meta === before.meta;
  return restricted === before && onlySamples ? before : { ...after, channels: restricted.channels };
}

/**
 * Edits the selected frequencies piece by piece in several threads, so that the memory doesn't grow with the length.
 * `getChange` returns null for unchanged channels.
 */
async function editSpectrum(
  state: AudioState,
  selection: SpectralSelection,
  frames: number,
  getChange: (channel: number, before: Samples, start: number, read: ReadSamples) => SpectralChange | null,
  { signal, onProgress, range: [first, last] = [0, stateLength(state)] }: SpectralEditOptions = {},
): Promise<AudioState> {
  const { sampleRate: rate } = state;
  const { shapes } = selection;
  const plan = spectralMaskPlan(selection, rate);
  if (!plan || stateLength(state) === 0) return state;
  const module = await compileDspModule();
  const pool = await getEditThreads();
  const arrays = new ArrayPool(4 * maxConcurrentJobs);
  const pieces = splitPlan(plan, frames, stateLength(state)).filter(
    ({ start, from, to }) => start + from < last && start + to > first,
  );
  const channels = [...state.channels];
  const pause = createYielder();
  let done = 0;

  const readPiece = (start: number, length: number): SpectralEdit['channels'] => {
    const read: ReadSamples = (channel, from) => channel.read(from, arrays.take(length)) as Samples;
    return state.channels.map((channel, c) => {
      if (selection.channels[c] === false) return null;
      const before = read(channel, start);
      const change = getChange(c, before, start, read);
      return change === null ? null : { before, change };
    });
  };
  const rewrite = async ({ length, ...piece }: (typeof pieces)[number]) => {
    await pause();
    if (signal?.aborted) throw cancellation();
    const changes = readPiece(piece.start, length);
    const { rewritten, reusable } = await pool.run(
      transfer({ module, rate, shapes, ...piece, channels: changes }, transferableSamples(changes)),
      { signal, failure: 'The spectral edit has failed' },
    );
    arrays.put(...reusable);
    rewritten.forEach((part, c) => {
      if (part) channels[c] = channels[c].write(part.at, part.samples);
    });
    onProgress?.(++done / pieces.length);
  };
  await runConcurrently(pieces, rewrite, { limits: { jobs: maxConcurrentJobs } });
  return channels.every((channel, c) => channel === state.channels[c]) ? state : { ...state, channels };
}

/**
 * Splits an edit into pieces with columns at the same positions as in the whole. Each piece writes the samples between
 * `from` and `to`, inside the document, and reads the margin of the plan on both sides, which is as far as the windows
 * of its columns reach.
 */
function splitPlan({ start, length, n, hop, margin }: MaskPlan, frames: number, documentLength: number) {
  const pieces = [];
  for (let at = 0; at < length; at += frames) {
    const pieceStart = Math.max(0, at - margin);
    const end = Math.min(length, at + frames + margin);
    const writeEnd = Math.min(length, at + frames);
    const clampToDocument = (frame: number) => Math.min(documentLength, Math.max(0, start + frame));
    pieces.push({
      start: start + pieceStart,
      length: end - pieceStart,
      cols: Math.floor((end - pieceStart - n) / hop) + 1,
      n,
      hop,
      from: clampToDocument(at) - start - pieceStart,
      to: clampToDocument(writeEnd) - start - pieceStart,
    });
  }
  return pieces;
}
