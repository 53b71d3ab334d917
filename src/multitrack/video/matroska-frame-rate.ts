import { readBytes } from '../../files/formats/bytes';

/** The frame rate stands among the tracks, which come before the first sound and picture. */
const searchedBytes = 2 ** 20;

const segmentId = 0x18538067;
const tracksId = 0x1654ae6b;
const trackEntryId = 0xae;
const trackTypeId = 0x83;
const defaultDurationId = 0x23e383;
const videoTrackType = 1;

/** What a Matroska or WebM file says of its picture, in frames a second. 0 where it says nothing. */
export async function readMatroskaFrameRate(file: Blob): Promise<number> {
  const bytes = await readBytes(file, 0, searchedBytes);
  const list = findElement(findElement(bytes, segmentId), tracksId);
  for (const { id, body } of readElements(list)) {
    if (id !== trackEntryId || readNumber(findElement(body, trackTypeId)) !== videoTrackType) continue;
    const duration = readNumber(findElement(body, defaultDurationId));
    return duration > 0 ? 1e9 / duration : 0;
  }
  return 0;
}

/** The body of the first element with that id, empty when there is none. */
function findElement(parent: Uint8Array, wanted: number): Uint8Array {
  for (const { id, body } of readElements(parent)) if (id === wanted) return body;
  return new Uint8Array();
}

function* readElements(parent: Uint8Array): Generator<{ id: number; body: Uint8Array }> {
  for (let at = 0; at < parent.length; ) {
    const id = readEbmlVint(parent, at);
    const size = id && readEbmlVint(parent, id.end);
    if (!size) return;
    // Streams leave sizes open, with all bits set. Such an element goes on to the end.
    const isUnknownSize = size.value === 2 ** (7 * (size.end - id.end)) - 1;
    const end = isUnknownSize ? parent.length : size.end + size.value;
    yield { id: readNumber(parent.subarray(at, id.end)), body: parent.subarray(size.end, end) };
    at = end;
  }
}

/** A number whose first byte tells with its leading zeros how many bytes follow. */
function readEbmlVint(bytes: Uint8Array, at: number): { value: number; end: number } | null {
  const length = Math.clz32(bytes[at]) - 23;
  const end = at + length;
  if (length > 8 || end > bytes.length) return null;
  const first = bytes[at] & (0xff >> length);
  return { value: first * 2 ** (8 * (length - 1)) + readNumber(bytes.subarray(at + 1, end)), end };
}

function readNumber(bytes: Uint8Array): number {
  return bytes.reduce((value, byte) => value * 256 + byte, 0);
}
