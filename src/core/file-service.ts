import type { DecodedAudio } from '../files/formats/decoded-audio';
import type { AppDocument } from './documents/document';

/** What can be opened: a file of this device, or an item that a cloud picker has returned. */
export type OpenItem = File | object;

/**
 * Opening, saving and picking files, as every other room asks for it. The file room attaches it to the
 * App; while it is absent, the commands that need it are off.
 */
export interface FileService {
  /** File types of audio, for a picker that must offer nothing else. */
  readonly audioFileAccept: string;
  /** Opens one after the other and says what failed. Returns the documents that did open. */
  openItems(items: readonly OpenItem[], options?: { activate?: boolean }): Promise<AppDocument[]>;
  openFromPicker(): Promise<unknown>;
  /** An empty list when the user cancels. */
  pickLocalFiles(options?: { accept?: string; multiple?: boolean }): Promise<File[]>;
  pickCloudFiles(options?: { accept?: string; multiple?: boolean }): Promise<OpenItem[]>;
  isCloudSignedIn(): boolean;
  /** False when saving was refused or cancelled. A copy may hold a part of the document. */
  saveDocument(
    document: AppDocument,
    options?: { saveAs?: boolean; copy?: boolean; range?: { start: number; end: number } },
  ): Promise<boolean>;
  /** Fails with a message for the user when the bytes hold no audio that can be read. */
  decodeAudioFile(bytes: ArrayBuffer, name: string): Promise<DecodedAudio>;
  /** A WAV file of 32-bit floats. */
  encodeWav(channels: readonly Float32Array[], sampleRate: number): Blob;
  /** Hands a file to the user. Fails where the program can know that it did not arrive. */
  downloadBlob(data: Blob, name: string): Promise<void>;
}

declare module './services' {
  interface AppServices {
    files?: FileService;
  }
}
