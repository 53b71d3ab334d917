import { ByteWriter, getUint64, readBytes, viewOf } from './bytes';
import { fourCc } from './text';

/** A named stretch of an MP4 file: where its body lies. */
export interface Box {
  readonly type: string;
  readonly start: number;
  readonly end: number;
}

/**
 * The boxes of an MP4 file in file order. Those whose type is a key of `inside` are followed by the boxes
 * they hold, which begin as many bytes into the body as its value says.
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

/** The outermost boxes of a file that may be too long for memory, and where each of them begins. */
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
  const stated = view.getUint32(at);
  const large = stated === 1;
  const start = at + (large ? 16 : 8);
  if (start > parentEnd) return null;
  const size = large ? getUint64(view, at + 8) : stated || parentEnd - at;
  const end = at + size;
  return end < start || end > parentEnd ? null : { type: fourCc(bytes, at + 4), start, end };
}

export function buildBox(type: string, ...parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const size = parts.reduce((sum, part) => sum + part.length, 8);
  const box = new ByteWriter('big-endian').u32(size).name(type);
  for (const part of parts) box.bytes(part);
  return box.finish();
}

/** A box whose body begins with a version, always 0 here, and flags. */
export function buildFullBox(
  type: string,
  flags: number,
  ...parts: readonly Uint8Array[]
): Uint8Array<ArrayBuffer> {
  return buildBox(type, new ByteWriter('big-endian').u32(flags).finish(), ...parts);
}
