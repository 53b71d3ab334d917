import type { DeclaredDuration } from '../formats/declared-duration';
import type { FileFacts } from '../formats/decoded-audio';
import type { FilePiece } from './piece-messages';

/** A piece of a compressed file, and its timing relative to the previous one. Times are in seconds. */
export interface TimedPiece {
  readonly piece: FilePiece;
  /** The duration of silence before it. */
  readonly gap: number;
  /** Whether the data before it is damaged. */
  readonly followsDamage: boolean;
  /** Its duration, which is used if decoding fails. */
  readonly duration: number;
  /** The position of its end in the file, from 0 to 1. */
  readonly fraction: number;
}

/** The properties and timing of a compressed audio stream. Times are in seconds. */
export interface StreamInfo extends Pick<FileFacts, 'bitDepth' | 'float' | 'meta' | 'format'> {
  /** The start of the first piece. Negative: encoder delay. */
  readonly start: number;
  readonly length: DeclaredDuration;
  /** Whether the end of the file could not be read. */
  readonly isTruncated: boolean;
  /** Whether data before that is damaged or missing. */
  readonly isDamaged?: boolean;
  /** The number of other audio tracks. */
  readonly others?: number;
  /** For an intact file without any audio: its declared format. */
  readonly empty?: { readonly sampleRate: number; readonly channels: number };
}

/** The properties of a file that only `decodeAudioData` may be able to decode. */
export interface UndecodedFile extends Pick<FileFacts, 'bitDepth' | 'float' | 'meta' | 'format' | 'flaw'> {
  readonly undecoded: true;
  readonly isVideoWithoutAudio?: boolean;
  /** Whether its samples are exact integers of its bit depth. */
  readonly lossless: boolean;
  /** 0: unknown. */
  readonly sampleRate: number;
}

/** The messages between the page and the thread that demuxes a file. */
export interface FileProtocol {
  request: { file: Blob; name: string };
  part: TimedPiece;
  /** Sent once there is room for another piece. */
  answer: undefined;
  result: StreamInfo | UndecodedFile;
}
