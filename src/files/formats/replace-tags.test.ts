import { expect, test } from 'vitest';
import type { MetadataRecord } from '../../audio/state';
import { readFileTags } from './file-tags';
import { Mp4AudioMuxer } from './mp4-muxer';
import { OggOpusMuxer } from './ogg-opus-muxer';
import { readOggPages } from './ogg-page-reader';
import { replaceTags } from './replace-tags';
import { hasTools, runTool } from './test-tools';
import { utf8Text } from './text';

const packets = Array.from({ length: 99 }, (_, i) => new Uint8Array(50 + i).fill(i));

const build = {
  opus(meta: MetadataRecord): Promise<BlobPart[]> {
    const file = new OggOpusMuxer({ channels: 1, frames: 95000, meta });
    for (const packet of packets) file.add(packet, 960);
    return file.finish();
  },
  m4a(meta: MetadataRecord): Promise<BlobPart[]> {
    const file = new Mp4AudioMuxer({ sampleRate: 48000, channels: 1, frames: 95000, meta });
    for (const packet of packets) file.add(packet);
    return file.finish();
  },
};

const bytesOf = async (file: Blob | null) => new Uint8Array(await file!.arrayBuffer());

test.each(['opus', 'm4a'] as const)(
  '%s: replacing tags gives the same file as writing it with them',
  async (format) => {
    const records: MetadataRecord[] = [
      { title: 'Side A' },
      { title: 'The first side', artist: 'Someone' },
      {},
    ];
    let file = new Blob(await build[format](records[0]));
    for (const meta of [...records, records[0]]) {
      file = (await replaceTags[format](file, meta, []))!;
      expect(await bytesOf(file)).toEqual(await bytesOf(new Blob(await build[format](meta))));
    }
  },
);

test('replaces Opus tags with cover art, which other programs divide into more pages', async () => {
  const file = new Blob(await build.opus({ title: 'x'.repeat(200_000) }));
  const sequences = async (blob: Blob) => {
    const found: number[] = [];
    for await (const { sequence } of readOggPages(blob)) found.push(sequence);
    return found;
  };
  for (const title of ['y'.repeat(100_000), 'Short']) {
    const changed = (await replaceTags.opus(file, { title }, []))!;
    expect(await sequences(changed)).toEqual(await sequences(file));
    expect((await readFileTags(changed)).title).toBe(title);
  }
});

test.runIf(hasTools('ffmpeg')).each([
  { format: 'mp3', more: ['-write_id3v1', '1', '-f', 'mp3'], tagSource: '0' },
  { format: 'opus', more: ['-c:a', 'libopus', '-f', 'ogg'], tagSource: '0:s:0' },
  { format: 'm4a', more: ['-f', 'ipod'], tagSource: '0' },
] as const)('$format: other programs read the new tags, and the same packets', async (row) => {
  const { format, more, tagSource } = row;
  const synth = ['-f', 'lavfi', '-i', 'sine=frequency=440:duration=3', '-metadata', 'title=Old'];
  const old = runTool('ffmpeg', [...synth, ...more, 'OUT']);
  const file = await bytesOf(await replaceTags[format](new Blob([old]), { title: 'Neu für alle' }, []));
  const packets = (bytes: Uint8Array<ArrayBuffer>) =>
    utf8Text(runTool('ffmpeg', ['-i', 'IN', '-c', 'copy', '-f', 'framemd5', 'OUT'], bytes));
  expect(packets(file)).toBe(packets(old));
  const tags = runTool('ffmpeg', ['-i', 'IN', '-map_metadata', tagSource, '-f', 'ffmetadata', 'OUT'], file);
  expect(utf8Text(tags)).toMatch(/^title=Neu für alle$/im);
});
