import { type AudioState, stateLength } from '../../audio/state';
import { cancellation } from '../../core/command';
import { compileDspModule } from '../../engine/dsp';
import { ThreadPool } from '../../engine/threads/thread-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import type { SpectralChange, SpectralEditProtocol } from './edit-messages';
import { type MaskPlan, spectralMaskPlan } from './mask';
import type { SpectralSelection } from './shapes';

type Samples = Float32Array<ArrayBuffer>;

/** How the selected frequencies change: by a gain, or to what a function makes of a copy of the samples. */
export type SpectralProcessor = number | ((samples: Samples, channel: number, start: number) => Samples);

export interface SpectralEditOptions {
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** How many frames one job writes. Healing looks at its surroundings, so it gets more at once. */
const pieceFrames = 2 ** 18;
const healedFrames = 2 ** 21;
/** How many jobs hold their samples at the same time. */
const mostAtOnce = 6;

let threads: Promise<ThreadPool<SpectralEditProtocol>> | undefined;

/** Processes the selected frequencies and leaves the others alone. Gives the same state where nothing changes. */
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

/** Rebuilds what is selected from what lies around it. */
export function spectralHeal(
  state: AudioState,
  selection: SpectralSelection,
  options?: SpectralEditOptions,
): Promise<AudioState> {
  return editSpectrum(state, selection, healedFrames, () => 'heal', options);
}

/** What of an edit falls into the selection. Its markers and the like stay whole. */
export async function restrictEditToSpectralSelection(
  before: AudioState,
  after: AudioState,
  selection: SpectralSelection,
  options?: SpectralEditOptions,
): Promise<AudioState> {
  if (!changesSamplesInPlace(before, after)) return after;
  const processed = (channel: number, samples: Samples, start: number) =>
    after.channels[channel] === before.channels[channel]
      ? null
      : after.channels[channel].toArray(start, start + samples.length);
  const confined = await editSpectrum(before, selection, pieceFrames, processed, options);
  const onlySamples = after.markers === before.markers && after.meta === before.meta;
  return confined === before && onlySamples ? before : { ...after, channels: confined.channels };
}

/**
 * Whether an edit gives the audio other samples and nothing else: no other length, and no conversion, which leaves
 * every frequency in another format.
 */
export function changesSamplesInPlace(before: AudioState, after: AudioState): boolean {
  return (
    stateLength(before) === stateLength(after) &&
    before.channels.length === after.channels.length &&
    before.sampleRate === after.sampleRate &&
    before.bitDepth === after.bitDepth &&
    before.channels.some((channel, c) => channel !== after.channels[c])
  );
}

/**
 * Works piece by piece in several threads, so that an hour needs no more memory than a minute. The change is null for
 * channels that have none.
 */
async function editSpectrum(
  state: AudioState,
  selection: SpectralSelection,
  frames: number,
  changeOf: (channel: number, before: Samples, start: number) => SpectralChange | null,
  { signal, onProgress }: SpectralEditOptions = {},
): Promise<AudioState> {
  const { sampleRate: rate } = state;
  const plan = spectralMaskPlan(selection, rate);
  if (!plan || stateLength(state) === 0) return state;
  const module = await compileDspModule();
  threads ??= startThreads();
  const pool = await threads;
  const pieces = cutPlan(plan, frames, stateLength(state));
  const channels = [...state.channels];
  const queue = pieces.values();
  let done = 0;
  const work = async () => {
    for (const { from, to, ...piece } of queue) {
      if (signal?.aborted) throw cancellation();
      const samples = state.channels.map((channel, c) => {
        if (selection.channels[c] === false) return null;
        const before = channel.toArray(piece.start, piece.start + piece.length);
        const change = changeOf(c, before, piece.start);
        return change === null ? null : { before, change };
      });
      const moving = samples.flatMap((part) =>
        part ? [part.before, ...(part.change instanceof Float32Array ? [part.change] : [])] : [],
      );
      const request = transfer(
        { module, rate, ...piece, shapes: selection.shapes, from, to, channels: samples },
        moving,
      );
      const rewritten = await pool.run(request, { signal, failure: 'The spectral edit has failed' });
      rewritten.forEach((part, c) => {
        if (part) channels[c] = channels[c].write(part.at, part.samples);
      });
      onProgress?.(++done / pieces.length);
    }
  };
  await Promise.all(Array.from({ length: Math.min(mostAtOnce, pieces.length) }, work));
  return channels.every((channel, c) => channel === state.channels[c]) ? state : { ...state, channels };
}

async function startThreads(): Promise<ThreadPool<SpectralEditProtocol>> {
  // Kept at hand with the page, but not in its first script.
  const { default: EditWorker } = await import('./edit-worker?worker&inline');
  return new ThreadPool(() => new EditWorker());
}

/**
 * Cuts an edit into pieces whose columns fall where those of the whole do. Each writes what lies `from` one sample `to`
 * another, inside the document, and sees two windows more on either side: what a column does reaches no further.
 */
function cutPlan({ start, length, n, hop }: MaskPlan, frames: number, documentLength: number) {
  const pieces = [];
  for (let at = 0; at < length; at += frames) {
    const pieceStart = Math.max(0, at - 2 * n);
    const end = Math.min(length, at + frames + 2 * n);
    const written = Math.min(length, at + frames);
    const inside = (frame: number) => Math.min(documentLength, Math.max(0, start + frame));
    pieces.push({
      start: start + pieceStart,
      length: end - pieceStart,
      cols: Math.floor((end - pieceStart - n) / hop) + 1,
      n,
      hop,
      from: inside(at) - start - pieceStart,
      to: inside(written) - start - pieceStart,
    });
  }
  return pieces;
}
