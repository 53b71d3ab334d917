/** What can be written into a file: text, bytes, or samples of every channel, which come to lie frame by frame. */
export type OriginPart = string | Uint8Array<ArrayBuffer> | readonly Float32Array<ArrayBuffer>[];

/** How the page has a thread write files, each under a number of its own. Each request waits for the one before it. */
export interface OriginFileProtocol {
  request:
    | { type: 'open'; file: number; path: readonly string[]; name: string }
    | { type: 'write'; file: number; part: OriginPart }
    | { type: 'close' | 'abort'; file: number };
  /** Of a write, what was written: its arrays can be filled again. */
  result: { part: OriginPart } | undefined;
}

/** What moves to the other thread with a part. */
export function arraysOf(part: OriginPart): readonly ArrayBufferView<ArrayBuffer>[] {
  if (typeof part === 'string') return [];
  return part instanceof Uint8Array ? [part] : part;
}
