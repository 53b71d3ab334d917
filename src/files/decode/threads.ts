import { SampleChannel } from '../../audio/samples';
import { compileDspModule } from '../../engine/dsp';
import { ThreadPool } from '../../engine/threads/thread-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DecodeControls, OpenedAudio } from '../formats/decoded-audio';
import type { PcmLayout } from '../formats/pcm-reader';
import type { FileProtocol, TimedPiece, UndecodedFile } from './file-messages';
import FileWorker from './file-worker?worker&inline';
import { type JoinedSound, joinPieces, type PlacedPiece, type PlacedSound } from './join-pieces';
import { cutPcm } from './pcm-piece';
import { bytesOf, type PieceProtocol } from './piece-messages';
import { decoderThreads } from './piece-size';
import PieceWorker from './piece-worker?worker&inline';

const readers = new ThreadPool<FileProtocol>(() => new FileWorker(), 1);
const decoders = new ThreadPool<PieceProtocol>(() => new PieceWorker(), decoderThreads);

/** With two pieces a thread, one is read while the other is decoded. */
const mostPieces = 2 * decoderThreads;

/** The channels of a file whose samples lie there as they are. */
export async function decodePcmFile(
  file: Blob,
  layout: PcmLayout,
  controls: DecodeControls,
): Promise<SampleChannel[]> {
  const pieces = new PieceQueue(controls);
  for (const piece of cutPcm(file, layout)) await pieces.add(piece);
  const { channels } = await pieces.finish({ start: 0, length: {}, isCutOff: false });
  return Array.from({ length: layout.channels }, (_, i) => channels[i] ?? SampleChannel.empty());
}

/** A compressed file with its sound, unless no thread can decode that. */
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
  const { start, length, isCutOff, isDamaged, empty, others, ...facts } = opened;
  const sound = empty
    ? { ...empty, channels: Array.from({ length: empty.channels }, () => SampleChannel.empty()) }
    : await pieces.finish({ start, length, isCutOff, isDamaged });
  const flaw = ('flaw' in sound && sound.flaw) || (others ? 'more tracks' : undefined);
  return { ...facts, markers: [], ...sound, flaw };
}

/** The pieces of one file, which threads decode side by side. */
class PieceQueue {
  readonly #controls: DecodeControls;
  readonly #module = compileDspModule().catch(() => null);
  readonly #pieces: Promise<PlacedPiece>[] = [];
  readonly #running = new Set<Promise<PlacedPiece>>();
  /** How much of the file the piece that lies furthest in it completes: they are ready in any order. */
  #progress = 0;

  constructor(controls: DecodeControls) {
    this.#controls = controls;
  }

  /** Resolves once there is room for another piece, so that memory holds only a few beside the result. */
  async add(timed: TimedPiece): Promise<undefined> {
    const decoding = this.#decode(timed, await this.#module);
    this.#pieces.push(decoding);
    this.#running.add(decoding);
    // A failure stays, and ends what waits here or for the end.
    decoding.then(
      () => this.#running.delete(decoding),
      () => {},
    );
    if (this.#running.size >= mostPieces) await Promise.race(this.#running);
  }

  async finish(facts: PlacedSound): Promise<JoinedSound> {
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
