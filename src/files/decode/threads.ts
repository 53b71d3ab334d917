import { SampleChannel } from '../../audio/samples';
import { compileDspModule } from '../../engine/dsp';
import { ThreadPool } from '../../engine/threads/thread-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DecodeControls, OpenedAudio } from '../formats/decoded-audio';
import type { PcmLayout } from '../formats/pcm-reader';
import type { FileProtocol, TimedPiece, UndecodedFile } from './file-messages';
import FileWorker from './file-worker?worker&inline';
import { type JoinedAudio, joinPieces, type StreamTiming, type TimedDecodedPiece } from './join-pieces';
import { splitPcm } from './pcm-piece';
import { bytesOf, type PieceProtocol } from './piece-messages';
import { decoderThreads } from './piece-size';
import PieceWorker from './piece-worker?worker&inline';

const readers = new ThreadPool<FileProtocol>(() => new FileWorker(), 1);
const decoders = new ThreadPool<PieceProtocol>(() => new PieceWorker(), decoderThreads);

/** Two pieces per thread: one is demuxed while the other is decoded. */
const maxPendingPieces = 2 * decoderThreads;

/** Decodes the channels of a file with uncompressed samples. */
export async function decodePcmFile(
  file: Blob,
  layout: PcmLayout,
  controls: DecodeControls,
): Promise<SampleChannel[]> {
  const pieces = new PieceQueue(controls);
  for (const piece of splitPcm(file, layout)) await pieces.add(piece);
  const { channels } = await pieces.finish({ start: 0, length: {}, isTruncated: false });
  return Array.from({ length: layout.channels }, (_, i) => channels[i] ?? SampleChannel.empty());
}

/** Decodes a compressed file. If no thread can decode it, returns its properties only. */
export async function decodeCompressedFile(
  file: Blob,
  name: string,
  controls: DecodeControls,
): Promise<OpenedAudio | UndecodedFile> {
  const pieces = new PieceQueue(controls);
  const opened = await readers.run(
    { file, name },
    { signal: controls.signal, onPart: (piece) => pieces.add(piece) },
  );
  if ('undecoded' in opened) return opened;
  const { start, length, isTruncated, isDamaged, empty, others, ...facts } = opened;
  const sound = empty
    ? { ...empty, channels: Array.from({ length: empty.channels }, () => SampleChannel.empty()) }
    : await pieces.finish({ start, length, isTruncated, isDamaged });
  const flaw = ('flaw' in sound && sound.flaw) || (others ? 'more tracks' : undefined);
  return { ...facts, markers: [], ...sound, flaw };
}

/** Decodes the pieces of one file concurrently, with limited memory. */
class PieceQueue {
  readonly #controls: DecodeControls;
  readonly #module = compileDspModule().catch(() => null);
  readonly #pieces: Promise<TimedDecodedPiece>[] = [];
  readonly #running = new Set<Promise<TimedDecodedPiece>>();
  /** The furthest position in the file that a finished piece has reached, from 0 to 1. Pieces finish in any order. */
  #progress = 0;

  constructor(controls: DecodeControls) {
    this.#controls = controls;
  }

  /** Backpressure: resolves once there is room for another piece. */
  async add(timed: TimedPiece): Promise<undefined> {
    const decoding = this.#decode(timed, await this.#module);
    this.#pieces.push(decoding);
    this.#running.add(decoding);
    // A rejected piece stays in `#running`, so that waiting calls of `add` reject, and `finish` does, too.
    decoding.then(
      () => this.#running.delete(decoding),
      () => {},
    );
    if (this.#running.size >= maxPendingPieces) await Promise.race(this.#running);
  }

  async finish(facts: StreamTiming): Promise<JoinedAudio> {
    return joinPieces(await Promise.all(this.#pieces), facts);
  }

  async #decode({ piece, fraction, ...place }: TimedPiece, module: WebAssembly.Module | null) {
    const { signal, onProgress } = this.#controls;
    const decoded = await decoders.run(transfer({ piece, module }, bytesOf(piece)), {
      signal,
      failure: 'The file could not be decoded.',
    });
    this.#progress = Math.max(this.#progress, fraction);
    onProgress?.(this.#progress);
    return { ...place, decoded };
  }
}
