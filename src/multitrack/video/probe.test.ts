import { expect, test } from 'vitest';
import { hasTools, runTool } from '../../files/formats/test-tools';
import { probeVideoMetadata, snapFrameRate } from './probe';

const sound = ['-f', 'lavfi', '-i', 'sine=d=1.6'];
const picture = (rate: string) => ['-f', 'lavfi', '-i', `testsrc=s=64x36:r=${rate}:d=2`];
const soundFirst = ['-map', '0', '-map', '1', '-pix_fmt', 'yuv420p'];

const files: [what: string, args: string[], length: number, fps: number][] = [
  ['a WebM file', [...sound, ...picture('25'), ...soundFirst, '-f', 'webm'], 2, 25],
  [
    'a WebM stream of unknown size and duration',
    [...sound, ...picture('24000/1001'), ...soundFirst, '-f', 'webm', '-live', '1'],
    2.002,
    23.976,
  ],
  ['an MP4 file with its index at the end', [...sound, ...picture('30000/1001'), ...soundFirst, '-f', 'mp4'], 2, 29.97], // biome-ignore format: a row
  ['a fragmented MP4 file', [...picture('24.5'), '-pix_fmt', 'yuv420p', '-movflags', 'frag_keyframe+empty_moov', '-f', 'mp4'], 2, 24.5], // biome-ignore format: a row
];

test.runIf(hasTools('ffmpeg')).each(files)('reads the video metadata of %s', async (_, args, length, fps) => {
  const facts = await probeVideoMetadata(new Blob([runTool('ffmpeg', [...args, 'OUT'])]));
  expect(facts).toEqual({ width: 64, height: 36, duration: expect.closeTo(length, 1), fps });
});

test('rejects empty and damaged files', async () => {
  const ebml = Uint8Array.of(0x1a, 0x45, 0xdf, 0xa3, 0xff, 0x00, 0xff);
  for (const bytes of [[], ebml]) {
    await expect(probeVideoMetadata(new Blob([Uint8Array.from(bytes)]))).rejects.toThrow();
  }
});

test.each([
  [24.5, 24.5],
  [23.98, 23.976],
  [12.34567, 12.346],
  [0.5, 0],
  [400, 0],
  [Number.NaN, 0],
])('rounds a measured frame rate of %d to %d', (measured, rounded) => {
  expect(snapFrameRate(measured)).toBe(rounded);
});
