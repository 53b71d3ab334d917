import { joinBytes } from '../formats/bytes';
import { continuedPacket, lastPage } from '../formats/ogg-page';
import { type ParsedPage, readOggPages } from '../formats/ogg-pages';
import { opusPacketFrames, opusRate } from '../formats/opus-head';
import { latin1Text } from '../formats/text';
import type { PacketBatch, ReadingWatcher } from './packet-run';

/** With what the two packets that describe an Opus stream begin. */
const headerMark = /^Opus(Head|Tags)/;

/**
 * The packets of the first Opus stream in an Ogg file, of which `preSkip` frames at the start are no sound. Its pages
 * tell where they belong, so what is damaged between them is a gap.
 */
export async function* readOpusPackets(
  file: Blob,
  preSkip: number,
  watcher: ReadingWatcher,
): AsyncGenerator<PacketBatch> {
  const joiner = new PacketJoiner();
  let serial: number | null = null;
  /** Where the next packet begins, in frames. A page tells at the start, and behind a damaged place. */
  let at: number | null = null;
  let isResumed = false;
  for await (const page of readOggPages(file, watcher)) {
    if (page.followsGap) {
      joiner.reset();
      isResumed = true;
      at = null;
    }
    watcher.onRead(page.end);
    if (serial === null && isOpusHeader(page.body)) serial = page.serial;
    if (page.serial !== serial) continue;
    const data = joiner.take(page).filter((packet) => !isOpusHeader(packet));
    if (data.length === 0) continue;
    const lengths = data.map(opusPacketFrames);
    at ??= startOf(page, lengths) - preSkip;
    const packets = [];
    for (const [i, length] of lengths.entries()) {
      packets.push({ data: data[i], timestamp: at / opusRate, duration: length / opusRate });
      at += length;
    }
    yield { packets, isResumed };
    isResumed = false;
  }
}

function isOpusHeader(packet: Uint8Array): boolean {
  return headerMark.test(latin1Text(packet.subarray(0, 8)));
}

/** Where the first packet that ends on a page begins. The last page may state less, where the sound ends within it. */
function startOf({ flags, granule }: ParsedPage, lengths: readonly number[]): number {
  const start = granule - lengths.reduce((sum, length) => sum + length, 0);
  return flags & lastPage ? Math.max(0, start) : start;
}

/** Puts the packets of a stream together, which may go on from page to page. */
class PacketJoiner {
  /** Of a packet that has not ended yet. */
  #parts: Uint8Array[] = [];

  /** Those that end on the next page. One whose beginning is lost is left out. */
  take({ flags, lacing, body }: ParsedPage): Uint8Array[] {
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

  /** Forgets what has not ended. */
  reset(): void {
    this.#parts = [];
  }
}
