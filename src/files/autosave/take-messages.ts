import type { AutosaveRecord } from './record';

/** Requests to the thread that writes a take. A response means that the data is on the disk. */
export interface TakeProtocol {
  request: /** More samples, with the record of all up to their end. */
    | { type: 'append'; record: AutosaveRecord; channels: readonly Float32Array<ArrayBuffer>[] }
    /** Lets go of the file, so that it can be removed. */
    | { type: 'close' };
}
