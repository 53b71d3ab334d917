import { expect, test } from 'vitest';
import { cutLongStream } from './long-stream';
import { hasTools, runTool } from './test-tools';
import { readWav } from './wav-reader';

const decode = (file: Uint8Array<ArrayBuffer>) =>
  readWav(runTool('ffmpeg', ['-i', 'IN', '-c:a', 'pcm_f32le', '-f', 'wav', 'OUT'], file)).channels[0];

test.runIf(hasTools('ffmpeg')).each([
  ['FLAC', '-f', 'flac'],
  ['MP3', '-f', 'mp3', '-b:a', '64k'],
  ['MP3 of changing rate behind tags', '-f', 'mp3', '-q:a', '5', '-metadata', 'title=Long'],
  // Without noise that decoders make up themselves.
  ['plain AAC', '-f', 'adts', '-aac_pns', '0'],
  ['M4A', '-f', 'ipod', '-aac_pns', '0'],
])('the pieces of a long file sound like the whole: %s', { timeout: 60000 }, async (_, ...format) => {
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=sample_rate=44100:duration=4:seed=1', '-ac', '2'];
  const file = runTool('ffmpeg', [...noise, ...format, 'OUT']);
  expect(cutLongStream(file)).toBeNull();
  const whole = decode(file);
  let length = 0;
  const { samples, pieces } = cutLongStream(file, 0, 40000)!;
  for (const { file: piece, skipped } of pieces) {
    const part = decode(new Uint8Array(await piece.arrayBuffer())).subarray(skipped);
    const expected = whole.subarray(length, length + part.length);
    expect(expected.findIndex((sample, i) => sample !== part[i])).toBe(-1);
    length += part.length;
  }
  expect(length).toBeGreaterThanOrEqual(whole.length);
  expect(length).toBeLessThanOrEqual(samples);
  expect(samples - whole.length).toBeLessThan(5000);

  const cutOff = cutLongStream(file.slice(0, file.length / 10), 0, 40000);
  expect([...(cutOff?.pieces ?? [])].length).toBeLessThan(6);
});
