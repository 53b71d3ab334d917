import { expect, test } from 'vitest';
import { joinBytes } from '../formats/bytes';
import { buildOggPage } from '../formats/ogg-page';
import { readOggPages } from '../formats/ogg-page-reader';
import { latin1Bytes } from '../formats/text';
import { openFlacStream, readFlacPieces } from './flac-stream';
import { openMpegStream, readMpegPackets } from './mpeg-stream';
import { readOpusPackets } from './opus-stream';
import type { PacketBatch } from './packet-run';

const breaks: string[] = [];
const watcher = {
  onRead: () => {},
  onDamage: () => breaks.push('damage'),
  onTruncated: () => breaks.push('break'),
};

async function gather(batches: AsyncIterable<PacketBatch>) {
  const found: string[] = [];
  for await (const { packets, followsDamage } of batches) {
    for (const [i, { data, timestamp }] of packets.entries()) {
      const mark = followsDamage && i === 0 ? ' resumed' : '';
      found.push(`${data.length} at ${Math.round(timestamp * 1000)}${mark}`);
    }
  }
  return found;
}

/** 32 kbit/s in mono: 144 frames of bytes at 32 kHz, 96 at 48 kHz. */
function mpegFrames(count: number, sampleRate: 32000 | 48000): Uint8Array {
  const frame = new Uint8Array(sampleRate === 32000 ? 144 : 96);
  frame.set([0xff, 0xfb, sampleRate === 32000 ? 0x18 : 0x14, 0xc0]);
  return joinBytes(Array.from({ length: count }, () => frame));
}

test('an MPEG stream continues after damage, and ends where the sample rate changes', async () => {
  const damaged = mpegFrames(20, 32000).fill(0, 10 * 144, 12 * 144);
  const file = new Blob([damaged, mpegFrames(5, 48000)] as BlobPart[]);
  const packets = await gather(readMpegPackets(file, (await openMpegStream(file))!, 0, watcher));
  expect(packets.length).toBe(18);
  expect(packets.slice(9, 11)).toEqual(['144 at 324', '144 at 432 resumed']);
  expect(breaks).toEqual(['break']);
});

test('an MPEG stream continues after a gap of megabytes, and after tags', async () => {
  const read = async (...parts: Uint8Array[]) => {
    breaks.length = 0;
    const file = new Blob(parts as BlobPart[]);
    return gather(readMpegPackets(file, (await openMpegStream(file))!, 0, watcher));
  };
  const hole = new Uint8Array(3 * 2 ** 20);
  const packets = await read(mpegFrames(20, 32000), hole, mpegFrames(5, 32000));
  // The gap lasts as long as that many bytes of audio: 21845 packets of 36 ms.
  expect([packets.length, packets[20]]).toEqual([25, '144 at 787140 resumed']);
  const tag = joinBytes([
    latin1Bytes('APETAGEX'),
    new Uint8Array([208, 7, 0, 0, 208, 7]),
    hole.slice(0, 2018),
  ]);
  expect((await read(mpegFrames(20, 32000), tag, mpegFrames(5, 32000)))[20]).toBe('144 at 720');
  expect(breaks).toEqual([]);
  for (const end of [hole, mpegFrames(1, 32000).subarray(0, 100)]) {
    expect((await read(mpegFrames(20, 32000), end)).length).toBe(20);
    expect(breaks).toEqual(['break']);
  }
});

/** Builds a page with packets of 20 ms. */
function opusPage(serial: number, granule: number, lacing: number[], isContinued = false) {
  const body = [new Uint8Array(lacing.reduce((sum, size) => sum + size)).fill(31 << 3)];
  return buildOggPage({ flags: isContinued ? 1 : 0, granule, serial, sequence: 0, lacing, body });
}

const opusHeaders = (serial: number) =>
  ['OpusHead', 'OpusTags'].map((text) =>
    buildOggPage({ flags: 0, granule: 0, serial, sequence: 0, lacing: [8], body: [latin1Bytes(text)] }),
  );

test('assembles Opus packets that span pages, and continues after damage', async () => {
  const file = new Blob([
    ...opusHeaders(1),
    opusPage(1, 960, [100, 255, 255]),
    opusPage(1, 2880, [20, 30], true),
    new Uint8Array(1000),
    // Only the end of the first packet is left.
    opusPage(1, 9600, [40, 50], true),
  ]);
  expect(await gather(readOpusPackets(file, 0, watcher))).toEqual([
    '100 at 0',
    '530 at 20',
    '30 at 40',
    '50 at 180 resumed',
  ]);
});

test('reports missing and truncated pages of an Ogg file', async () => {
  const page = (sequence: number, granule = sequence) =>
    buildOggPage({
      flags: 0,
      granule,
      serial: 1,
      sequence,
      lacing: [8],
      body: [new Uint8Array(8)],
    });
  const read = async (...parts: Uint8Array<ArrayBuffer>[]) => {
    breaks.length = 0;
    const gaps: boolean[] = [];
    for await (const { followsGap } of readOggPages(new Blob(parts), watcher)) gaps.push(followsGap);
    return [...gaps, ...breaks];
  };
  expect(await read(page(0), page(1), latin1Bytes('TAG of 1996'))).toEqual([false, false]);
  expect(await read(page(1), page(3), page(4).slice(0, 30))).toEqual([false, true, 'damage', 'break']);
  // A recording that starts in the middle of a broadcast.
  expect(await read(page(0), page(700))).toEqual([false, false]);
  // Cover art in the headers.
  expect(await read(page(0), page(1, -1), page(2, 0), page(3))).toEqual([false, false, false, false]);
});

test('finds the frames of a FLAC file with damaged metadata, in a few pieces', async () => {
  const sound = new Uint8Array(100_000);
  const read = async (...block: number[]) => {
    const head = new Uint8Array(42).fill(255);
    head.set([...latin1Bytes('fLaC'), 0, 0, 0, 34]);
    const stream = (await openFlacStream(new Blob([head, new Uint8Array(block), sound])))!;
    const starts: number[] = [];
    await readFlacPieces(stream, async ({ piece }) => starts.push(piece.kind === 'flac' ? piece.start : 0));
    return [starts[0], starts.length < 20];
  };
  expect(await read(0x81, 0, 0, 8)).toEqual([54, true]);
  expect(await read(0x81, 255, 0, 8)).toEqual([42, true]);
  expect(await read(1, 0, 0, 0)).toEqual([42, true]);
});
