import type { AutosaveRecord } from './record';

/** How the page has a take written. One request follows the other; what is done is on the disk. */
export interface TakeProtocol {
  request: /** More samples, with the record of all up to their end. */
    | { type: 'append'; record: AutosaveRecord; channels: readonly Float32Array<ArrayBuffer>[] }
    /** Lets go of the file, so that it can be removed. */
    | { type: 'close' };
}
