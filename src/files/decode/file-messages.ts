import type { DeclaredDuration } from '../formats/declared-duration';
import type { FileFacts } from '../formats/decoded-audio';
import type { FilePiece } from './piece-messages';

/** A piece of a compressed file on its way to a decoder, and how it follows the one before. Times are in seconds. */
export interface TimedPiece {
  readonly piece: FilePiece;
  /** Silence before it. */
  readonly gap: number;
  /** Whether a damaged place lies before it. */
  readonly isResumed: boolean;
  /** What it lasts if nothing of it can be decoded. */
  readonly duration: number;
  /** How much of the file has been read, from 0 to 1. */
  readonly fraction: number;
}

/** What a compressed file says about its sound. Times are in seconds. */
export interface SoundFacts extends Pick<FileFacts, 'bitDepth' | 'float' | 'meta' | 'format'> {
  /** Where the first piece belongs; below 0 for what an encoder puts before the sound. */
  readonly start: number;
  readonly length: DeclaredDuration;
  /** Whether more follows that could not be read. */
  readonly isCutOff: boolean;
  /** Whether something was seen to be damaged or missing before that. */
  readonly isDamaged?: boolean;
  /** How many sound tracks the file has beside this one. */
  readonly others?: number;
  /** Set where a whole file says that it holds no sound: what it would have held. */
  readonly empty?: { readonly sampleRate: number; readonly channels: number };
}

/** What the browser's own decoder must know of a file that no thread can decode. */
export interface UndecodedFile extends Pick<FileFacts, 'bitDepth' | 'float' | 'meta' | 'format' | 'flaw'> {
  readonly undecoded: true;
  readonly isSilentFilm?: boolean;
  /** Whether its samples are whole steps of its bit depth. */
  readonly lossless: boolean;
  /** 0 when the file doesn't tell. */
  readonly sampleRate: number;
}

/** The file is read in a thread of its own, which asks to have one piece after the other decoded. */
export interface FileProtocol {
  request: { file: Blob; name: string };
  part: TimedPiece;
  /** Comes once there is room for another piece. */
  answer: undefined;
  result: SoundFacts | UndecodedFile;
}
