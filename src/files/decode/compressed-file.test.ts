import { expect, test } from 'vitest';
import { hasTools, runTool } from '../formats/test-tools';
import { readCompressedFile } from './compressed-file';
import type { TimedPiece } from './file-messages';

test.runIf(hasTools('ffmpeg'))('of several sound tracks, one opens that can be decoded', async () => {
  const tone = ['-f', 'lavfi', '-i', 'sine=duration=0.2'];
  const codecs = ['-c:a:0', 'ac3', '-c:a:1', 'pcm_s16le', '-f', 'matroska', 'OUT'];
  const file = runTool('ffmpeg', [...tone, ...tone, '-map', '0', '-map', '1', ...codecs]);
  const pieces: TimedPiece['piece'][] = [];
  const give = async ({ piece }: TimedPiece) => pieces.push(piece);
  expect(await readCompressedFile(new Blob([file]), 'film.mkv', give)).toMatchObject({ others: 1 });
  expect(pieces).toMatchObject([{ config: { codec: 'pcm-s16' } }]);
});
