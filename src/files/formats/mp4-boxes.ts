import { ByteWriter, getUint64, readBytes, viewOf } from './bytes';
import { fourCc } from './text';

/** A box of an MP4 file, with the offsets of its body. */
export interface Box {
  readonly type: string;
  readonly start: number;
  readonly end: number;
}

/**
 * Parses the boxes of an MP4 file lazily, in file order. `containers` contains the types whose children are parsed,
 * too, with the offset of the first child in the body.
 */
export function* readBoxes(bytes: Uint8Array, containers: Readonly<Record<string, number>>): Generator<Box> {
  const view = viewOf(bytes);
  const ends = [bytes.length];
  for (let at = 0; ends.length > 0; ) {
    const parentEnd = ends[ends.length - 1];
    const box = readBox(bytes, view, at, parentEnd);
    if (!box) {
      at = parentEnd;
      ends.pop();
      continue;
    }
    yield box;
    const skipped = Object.hasOwn(containers, box.type) ? containers[box.type] : null;
    if (skipped === null) {
      at = box.end;
    } else {
      at = box.start + skipped;
      ends.push(box.end);
    }
  }
}

/** Parses the top-level boxes of a file of any length. `at` is the offset of the box. */
export async function* readFileBoxes(file: Blob): AsyncGenerator<Box & { readonly at: number }> {
  for (let at = 0; ; ) {
    const header = await readBytes(file, at, at + 16);
    const box = readBox(header, viewOf(header), 0, file.size - at);
    if (!box) return;
    yield { type: box.type, at, start: at + box.start, end: at + box.end };
    at += box.end;
  }
}

function readBox(bytes: Uint8Array, view: DataView, at: number, parentEnd: number): Box | null {
  if (at + 8 > parentEnd) return null;
  const declared = view.getUint32(at);
  const hasLongSize = declared === 1;
  const start = at + (hasLongSize ? 16 : 8);
  if (start > parentEnd) return null;
  const size = hasLongSize ? getUint64(view, at + 8) : declared || parentEnd - at;
  const end = at + size;
  return end < start || end > parentEnd ? null : { type: fourCc(bytes, at + 4), start, end };
}

export function buildBox(type: string, ...parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const size = parts.reduce((sum, part) => sum + part.length, 8);
  const box = new ByteWriter('big-endian').u32(size).name(type);
  for (const part of parts) box.bytes(part);
  return box.finish();
}

/** Builds a box with a version (always 0) and flags. */
export function buildFullBox(
  type: string,
  flags: number,
  ...parts: readonly Uint8Array[]
): Uint8Array<ArrayBuffer> {
  return buildBox(type, new ByteWriter('big-endian').u32(flags).finish(), ...parts);
}
