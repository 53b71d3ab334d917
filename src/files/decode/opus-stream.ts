import { joinBytes } from '../formats/bytes';
import { continuedPacket, lastPage } from '../formats/ogg-page';
import { type ParsedPage, readOggPages } from '../formats/ogg-page-reader';
import { opusPacketFrames, opusRate } from '../formats/opus-head';
import { latin1Text } from '../formats/text';
import type { PacketBatch, ReadingWatcher } from './packet-run';

/** The signatures of both header packets of an Opus stream. */
const headerPattern = /^Opus(Head|Tags)/;

/**
 * Demuxes the first Opus stream of an Ogg file. Its first `preSkip` frames are encoder delay. Granule positions give
 * the duration of damaged parts.
 */
export async function* readOpusPackets(
  file: Blob,
  preSkip: number,
  watcher: ReadingWatcher,
): AsyncGenerator<PacketBatch> {
  const assembler = new PacketAssembler();
  let serial: number | null = null;
  /** The start of the next packet in frames. Null: to be read from the next page, at the start and after damage. */
  let at: number | null = null;
  let followsDamage = false;
  for await (const page of readOggPages(file, watcher)) {
    if (page.followsGap) {
      assembler.reset();
      followsDamage = true;
      at = null;
    }
    watcher.onRead(page.end);
    if (serial === null && isOpusHeader(page.body)) serial = page.serial;
    if (page.serial !== serial) continue;
    const data = assembler.addPage(page).filter((packet) => !isOpusHeader(packet));
    if (data.length === 0) continue;
    const lengths = data.map(opusPacketFrames);
    at ??= startOf(page, lengths) - preSkip;
    const packets = [];
    for (const [i, length] of lengths.entries()) {
      packets.push({ data: data[i], timestamp: at / opusRate, duration: length / opusRate });
      at += length;
    }
    yield { packets, followsDamage };
    followsDamage = false;
  }
}

function isOpusHeader(packet: Uint8Array): boolean {
  return headerPattern.test(latin1Text(packet.subarray(0, 8)));
}

/**
 * Returns the start of the first packet that ends on a page. The last page may have a lower granule position, which
 * trims the end of the audio.
 */
function startOf({ flags, granule }: ParsedPage, lengths: readonly number[]): number {
  const start = granule - lengths.reduce((sum, length) => sum + length, 0);
  return flags & lastPage ? Math.max(0, start) : start;
}

/** Assembles the packets of a stream, which may span several pages. */
class PacketAssembler {
  /** The parts of an incomplete packet. */
  #parts: Uint8Array[] = [];

  /** Returns the packets that end on a page. Drops a packet whose start is lost. */
  addPage({ flags, lacing, body }: ParsedPage): Uint8Array[] {
    const packets: Uint8Array[] = [];
    if (!(flags & continuedPacket)) this.reset();
    let isWhole = !(flags & continuedPacket) || this.#parts.length > 0;
    let start = 0;
    let end = 0;
    for (const size of lacing) {
      end += size;
      if (size === 255) continue;
      const part = body.subarray(start, end);
      const packet = this.#parts.length > 0 ? joinBytes([...this.#parts, part]) : part;
      if (isWhole && packet.length > 0) packets.push(packet);
      this.reset();
      isWhole = true;
      start = end;
    }
    if (isWhole && end > start) this.#parts.push(body.subarray(start, end));
    return packets;
  }

  /** Drops an incomplete packet. */
  reset(): void {
    this.#parts = [];
  }
}
