import type { FileFacts, SoundPart } from './formats/decoded-audio';

/** What the browser's own decoder must know of a file that the thread has no decoder for. */
export interface UndecodedFile extends Omit<FileFacts, 'markers' | 'frames' | 'flaw'> {
  readonly undecoded: true;
  /** Whether its samples are whole steps of its bit depth. */
  readonly lossless: boolean;
  /** 0 when the file doesn't tell. */
  readonly sampleRate: number;
}

export interface DecodeProtocol {
  request: { file: Blob; name: string };
  part: SoundPart;
  result: FileFacts | UndecodedFile;
}
