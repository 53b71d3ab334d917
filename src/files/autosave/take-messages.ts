import type { AutosaveRecord } from './record';

/** Requests to the thread that writes a take. A response means that the data is on the disk. */
export interface TakeProtocol {
  request: /** More samples, with the record of all up to their end. */
    | { type: 'append'; record: AutosaveRecord; channels: readonly Float32Array<ArrayBuffer>[] }
    /** Closes the file, which unlocks it for deletion. A record replaces the last one, and truncates the file. */
    | { type: 'close'; record: AutosaveRecord | null };
}
