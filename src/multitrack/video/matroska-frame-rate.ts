import { readBytes } from '../../files/formats/bytes';

/** The frame rate is in the track headers, which precede all media data. */
const searchedBytes = 2 ** 20;

const segmentId = 0x18538067;
const tracksId = 0x1654ae6b;
const trackEntryId = 0xae;
const trackTypeId = 0x83;
const defaultDurationId = 0x23e383;
const videoTrackType = 1;

/** Reads the frame rate of a Matroska or WebM file. 0: not specified. */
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

/** Returns the body of the first element with this id. Empty if there is none. */
function findElement(parent: Uint8Array, wanted: number): Uint8Array {
  for (const { id, body } of readElements(parent)) if (id === wanted) return body;
  return new Uint8Array();
}

function* readElements(parent: Uint8Array): Generator<{ id: number; body: Uint8Array }> {
  for (let at = 0; at < parent.length; ) {
    const id = readEbmlVint(parent, at);
    const size = id && readEbmlVint(parent, id.end);
    if (!size) return;
    // All bits set means an unknown size, as in live streams. Such an element extends to the end.
    const isUnknownSize = size.value === 2 ** (7 * (size.end - id.end)) - 1;
    const end = isUnknownSize ? parent.length : size.end + size.value;
    yield { id: readNumber(parent.subarray(at, id.end)), body: parent.subarray(size.end, end) };
    at = end;
  }
}

/** Reads an EBML variable-size integer. The leading zeros of the first byte encode its length. */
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
