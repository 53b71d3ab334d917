import type { OriginPart } from './origin-part';

/**
 * Requests to the thread that writes files in the origin private file system. `file` is an id for each open file.
 * Requests run in order.
 */
export interface OriginFileProtocol {
  request:
    | { type: 'open'; file: number; path: readonly string[]; name: string }
    | { type: 'write'; file: number; part: OriginPart }
    | { type: 'close' | 'abort'; file: number };
  /** After a write, returns the arrays for reuse. */
  result: { part: OriginPart } | undefined;
}
