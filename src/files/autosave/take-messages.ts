import type { AutosaveRecord } from './record';

/** What the page tells the thread that writes a take. Each waits for the answer to the one before. */
export type TakeCommand =
  /** More samples, with the record of all up to their end. */
  | { type: 'append'; record: AutosaveRecord; channels: readonly Float32Array<ArrayBuffer>[] }
  /** Lets go of the file, so that it can be removed. */
  | { type: 'close' };

/** How the thread answers. What is done is on the disk. */
export type TakeReply = { type: 'done' } | { type: 'failed'; message: string };
