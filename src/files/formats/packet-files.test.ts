import { expect, test } from 'vitest';
import { viewOf } from './bytes';
import { Mp4AudioMuxer } from './mp4-muxer';
import { OggOpusMuxer } from './ogg-opus-muxer';
import { readTags } from './tags';
import { hasTools, runTool } from './test-tools';
import { fourCc, utf8Text } from './text';
import { readWav } from './wav-reader';

interface Page {
  readonly flags: number;
  readonly granule: bigint;
  readonly sequence: number;
  readonly packets: Uint8Array[];
}

/** Parses the pages of an Ogg file independently. */
function readPages(bytes: Uint8Array): Page[] {
  const pages: Page[] = [];
  for (let at = 0; at < bytes.length; ) {
    expect(fourCc(bytes, at)).toBe('OggS');
    const view = viewOf(bytes.subarray(at));
    const lacing = bytes.subarray(at + 27, at + 27 + bytes[at + 26]);
    const packets: Uint8Array[] = [];
    let start = at + 27 + lacing.length;
    let end = start;
    for (const length of lacing) {
      end += length;
      if (length === 255) continue;
      packets.push(bytes.slice(start, end));
      start = end;
    }
    if (end > start) packets.push(bytes.slice(start, end));
    pages.push({
      flags: bytes[at + 5],
      granule: view.getBigInt64(6, true),
      sequence: view.getUint32(18, true),
      packets,
    });
    at = end;
  }
  return pages;
}

const synth = (source: string) => ['-f', 'lavfi', '-i', source, '-bitexact'];
const clickAt1000 = synth('aevalsrc=if(eq(n\\,1000)\\,0.9\\,0):sample_rate=48000:duration=1');

const decode = (file: Uint8Array<ArrayBuffer>) =>
  readWav(runTool('ffmpeg', ['-i', 'IN', '-c:a', 'pcm_f32le', '-f', 'wav', 'OUT'], file)).channels[0];

function loudestSample(samples: Float32Array): number {
  return samples.reduce(
    (loudest, sample, i) => (Math.abs(sample) > Math.abs(samples[loudest]) ? i : loudest),
    0,
  );
}

async function bytesOf(parts: BlobPart[]): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await new Blob(parts).arrayBuffer());
}

test.runIf(hasTools('ffmpeg', 'opusinfo'))(
  'muxes Opus packets into a valid Ogg file',
  { timeout: 60000 },
  async () => {
    const original = runTool('ffmpeg', [...clickAt1000, '-c:a', 'libopus', '-f', 'ogg', 'OUT']);
    const packets = readPages(original)
      .flatMap((page) => page.packets)
      .slice(2);
    for (const comment of ['Short', 'long '.repeat(14000)]) {
      const file = new OggOpusMuxer({ channels: 1, frames: 48000, meta: { title: 'Klick', comment } });
      for (const packet of packets) file.add(packet, 960);
      const bytes = await bytesOf(await file.finish());
      const pages = readPages(bytes);
      expect(pages.map(({ sequence }) => sequence)).toEqual(pages.map((_, i) => i));
      expect(pages.at(-1)).toMatchObject({ flags: 4, granule: 48312n });
      const tagPages = pages.slice(1, comment.length > 65025 ? 3 : 2);
      expect(tagPages.map(({ flags, granule }) => [flags, granule])).toEqual(
        comment.length > 65025
          ? [
              [0, -1n],
              [1, 0n],
            ]
          : [[0, 0n]],
      );
      const report = utf8Text(runTool('opusinfo', ['IN'], bytes));
      expect(report).toContain('Playback length: 0m:01.000s');
      expect(report).not.toMatch(/warning|error/i);
      const samples = decode(bytes);
      expect(samples.length).toBe(48000);
      expect(Math.abs(loudestSample(samples) - 1000)).toBeLessThan(4);
      expect(readTags(bytes)).toEqual({ title: 'Klick', comment: comment.trim() });
    }
  },
);

test.runIf(hasTools('ffmpeg'))(
  'muxes AAC packets into an M4A file that plays from the first frame',
  { timeout: 60000 },
  async () => {
    const adts = runTool('ffmpeg', [...clickAt1000, '-c:a', 'aac', '-f', 'adts', 'OUT']);
    const file = new Mp4AudioMuxer({
      sampleRate: 48000,
      channels: 1,
      frames: 48000,
      priming: 1024,
      meta: { title: 'Klick' },
    });
    for (let at = 0; at < adts.length; ) {
      const frameBytes = ((adts[at + 3] & 3) << 11) | (adts[at + 4] << 3) | (adts[at + 5] >> 5);
      file.add(adts.subarray(at + 7, at + frameBytes));
      at += frameBytes;
    }
    const bytes = await bytesOf(await file.finish());
    const samples = decode(bytes);
    expect(Math.abs(loudestSample(samples) - 1000)).toBeLessThan(4);
    expect(readTags(bytes)).toEqual({ title: 'Klick' });
  },
);
