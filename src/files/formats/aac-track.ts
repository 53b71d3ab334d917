import { aacPacketFrames, lowComplexity } from './aac';
import { getUint64, viewOf } from './bytes';
import { readBoxes } from './mp4-boxes';
import { fourCc } from './text';

/** The sound of an MP4 file as its encoder gave it, for a new file of some of it. */
export interface AacTrack {
  readonly sampleRate: number;
  readonly channels: number;
  /** The AudioSpecificConfig. */
  readonly config: Uint8Array;
  /** Samples before the sound begins. */
  readonly priming: number;
  readonly packets: readonly Uint8Array[];
}

/** The boxes that lead to a track's tables, and what they put before their own boxes. */
const pathToTables = { moov: 0, trak: 0, edts: 0, mdia: 0, minf: 0, stbl: 0, stsd: 8, mp4a: 28 };

/** The first track of plain AAC. Null without one, and when its tables are damaged. */
export function readAacTrack(bytes: Uint8Array): AacTrack | null {
  if (fourCc(bytes, 4) !== 'ftyp') return null;
  const tracks: Map<string, DataView>[] = [];
  for (const { type, start, end } of readBoxes(bytes, pathToTables)) {
    if (type === 'trak') tracks.push(new Map());
    tracks.at(-1)?.set(type, viewOf(bytes.subarray(start, end)));
  }
  const sound = tracks.find((boxes) => boxes.has('esds'));
  try {
    return sound ? readTrack(bytes, sound) : null;
  } catch {
    return null;
  }
}

function readTrack(bytes: Uint8Array, boxes: ReadonlyMap<string, DataView>): AacTrack | null {
  const table = (type: string) => boxes.get(type) ?? new DataView(new ArrayBuffer(0));
  const config = readConfig(table('esds'));
  const isPlain = config[0] >> 3 === lowComplexity && table('stts').getUint32(12) === aacPacketFrames;
  if (!isPlain) return null;
  return {
    sampleRate: table('mp4a').getUint16(24),
    channels: table('mp4a').getUint16(16),
    config,
    priming: boxes.has('elst') ? Math.max(0, table('elst').getInt32(12)) : 0,
    packets: [...readPackets(bytes, table)],
  };
}

/** Descriptors lie within descriptors, each with its number, its size and some fields before the next. */
function readConfig(descriptors: DataView): Uint8Array {
  const fieldBytes: Readonly<Record<number, number>> = { 3: 3, 4: 13 };
  const configNumber = 5;
  for (let at = 4; ; ) {
    const number = descriptors.getUint8(at++);
    let size = 0;
    let byte: number;
    do {
      byte = descriptors.getUint8(at++);
      size = size * 128 + (byte & 127);
    } while (byte & 128);
    if (number === configNumber) return new Uint8Array(descriptors.buffer, descriptors.byteOffset + at, size);
    at += fieldBytes[number] ?? size;
  }
}

/** Packets lie in chunks; the tables tell where each chunk begins, and how many packets the next few hold. */
function* readPackets(bytes: Uint8Array, table: (type: string) => DataView): Generator<Uint8Array> {
  const [sizes, groups, offsets, largeOffsets] = ['stsz', 'stsc', 'stco', 'co64'].map(table);
  const large = largeOffsets.byteLength > 0;
  const chunks = (large ? largeOffsets : offsets).getUint32(4);
  let left = sizes.getUint32(8);
  for (let chunk = 0, group = 0, packet = 0; chunk < chunks && left > 0; chunk++) {
    const nextGroup = 8 + 12 * (group + 1);
    if (nextGroup < groups.byteLength && groups.getUint32(nextGroup) === chunk + 1) group++;
    let at = large ? getUint64(largeOffsets, 8 + 8 * chunk) : offsets.getUint32(8 + 4 * chunk);
    for (
      let inChunk = groups.getUint32(12 + 12 * group);
      inChunk > 0 && left > 0;
      inChunk--, left--, packet++
    ) {
      const end = at + (sizes.getUint32(4) || sizes.getUint32(12 + 4 * packet));
      if (end > bytes.length) throw new RangeError('A packet lies beyond the end of the file.');
      yield bytes.subarray(at, end);
      at = end;
    }
  }
}
