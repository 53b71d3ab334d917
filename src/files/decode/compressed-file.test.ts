import { expect, test } from 'vitest';
import { hasTools, runTool } from '../formats/test-tools';
import { readCompressedFile } from './compressed-file';
import type { TimedPiece } from './file-messages';

test.runIf(hasTools('ffmpeg'))('chooses an audio track that can be decoded', async () => {
  const tone = ['-f', 'lavfi', '-i', 'sine=duration=0.2'];
  const codecs = ['-c:a:0', 'ac3', '-c:a:1', 'pcm_s16le', '-f', 'matroska', 'OUT'];
  const file = runTool('ffmpeg', [...tone, ...tone, '-map', '0', '-map', '1', ...codecs]);
  const pieces: TimedPiece['piece'][] = [];
  const emit = async ({ piece }: TimedPiece) => pieces.push(piece);
  expect(await readCompressedFile(new Blob([file]), 'film.mkv', emit)).toMatchObject({ others: 1 });
  expect(pieces).toMatchObject([{ config: { codec: 'pcm-s16' } }]);
});

test.runIf(hasTools('ffmpeg'))(
  'distinguishes a video without audio from one with an unsupported codec',
  async () => {
    const read = (...sound: string[]) => {
      const picture = ['-f', 'lavfi', '-i', 'testsrc=duration=0.2', ...sound, '-c:v', 'mpeg4'];
      const film = runTool('ffmpeg', [...picture, '-f', 'matroska', 'OUT']);
      return readCompressedFile(new Blob([film]), 'film.mkv', async () => {});
    };
    expect(await read()).toMatchObject({ undecoded: true, isVideoWithoutAudio: true });
    const tone = ['-f', 'lavfi', '-i', 'sine=duration=0.2', '-c:a', 'wmav2'];
    expect(await read(...tone)).toMatchObject({ undecoded: true, isVideoWithoutAudio: false });
  },
);

test.runIf(hasTools('ffmpeg')).each([
  ['all packets are listed first', '-movflags faststart'],
  ['it is a recording in fragments', '-frag_duration 200000 -movflags empty_moov+skip_trailer'],
  ['the first fragment is in the header', '-frag_duration 200000 -movflags skip_trailer'],
  [
    'only video is missing in the last fragment',
    '-map 1 -c:v mpeg4 -frag_duration 200000 -movflags empty_moov+skip_trailer',
  ],
])('notices that the end of an MP4 file is missing if %s', async (_, options) => {
  const tone = ['-itsoffset', '5', '-f', 'lavfi', '-i', 'sine=duration=1'];
  const picture = ['-f', 'lavfi', '-i', 'testsrc=duration=6'];
  const sound = ['-map', '0', '-c:a', 'libmp3lame', ...options.split(' '), '-f', 'mp4', 'OUT'];
  const film = runTool('ffmpeg', [...tone, ...picture, ...sound]);
  const read = (end: number) =>
    readCompressedFile(new Blob([film.slice(0, end)]), 'film.mp4', async () => {});
  expect(await read(film.length)).toMatchObject({ isTruncated: false });
  expect(await read(-10)).toMatchObject({ isTruncated: true });
});
