import type { DecodedAudio } from '../files/formats/decoded-audio';
import type { AppDocument } from './documents/document';

/** A file of this device, or an item that a cloud picker has returned. */
export type OpenItem = File | object;

/**
 * Opens, saves and picks files for all other features. `src/files` attaches it to the App; without it, commands that
 * need files are disabled.
 */
export interface FileService {
  /** The `accept` attribute of file pickers for audio. */
  readonly audioFileAccept: string;
  /** Opens files one after the other and reports failures to the user. Resolves to the documents that were opened. */
  openItems(
    items: readonly OpenItem[],
    options?: { activate?: boolean; isRecent?: boolean },
  ): Promise<AppDocument[]>;
  openFromPicker(): Promise<unknown>;
  /** Resolves to an empty list if the user cancels. */
  pickLocalFiles(options?: { accept?: string; multiple?: boolean }): Promise<File[]>;
  pickCloudFiles(options?: { accept?: string; multiple?: boolean }): Promise<OpenItem[]>;
  isCloudSignedIn(): boolean;
  /**
   * Resolves to false if saving was refused or cancelled. With `range`, a copy contains only that part of the document.
   */
  saveDocument(
    document: AppDocument,
    options?: { saveAs?: boolean; copy?: boolean; range?: { start: number; end: number } },
  ): Promise<boolean>;
  /** Rejects with a message for the user if the file contains no readable audio. */
  decodeAudioFile(bytes: ArrayBuffer, name: string): Promise<DecodedAudio>;
  /** Encodes 32-bit float samples. */
  encodeWav(channels: readonly Float32Array[], sampleRate: number): Blob;
  /** Downloads a file. Rejects if the program can detect that this has failed. */
  downloadBlob(data: Blob, name: string): Promise<void>;
}

declare module './services' {
  interface AppServices {
    files?: FileService;
  }
}
