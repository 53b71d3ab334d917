import type { OriginPart } from './origin-part';

/** How the page has a thread write files, each under a number of its own. Each request waits for the one before it. */
export interface OriginFileProtocol {
  request:
    | { type: 'open'; file: number; path: readonly string[]; name: string }
    | { type: 'write'; file: number; part: OriginPart }
    | { type: 'close' | 'abort'; file: number };
  /** Of a write, what was written: its arrays can be filled again. */
  result: { part: OriginPart } | undefined;
}
