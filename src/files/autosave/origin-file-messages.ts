import type { OriginPart } from './thread-file';

/** How the page has a thread write one file. Each request waits for the one before it. */
export interface OriginFileProtocol {
  request:
    | { type: 'open'; path: readonly string[]; name: string }
    | { type: 'write'; part: OriginPart }
    | { type: 'close' | 'abort' };
}
