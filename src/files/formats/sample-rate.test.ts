import { expect, test } from 'vitest';
import { sniffSampleRate } from './sample-rate';
import { hasTools, runTool } from './test-tools';

test.runIf(hasTools('ffmpeg')).each([
  ['adts', 44100],
  ['mp3', 22050],
  ['mp3', 44100, '-metadata', `title=${'x'.repeat(90000)}`],
  ['ipod', 44100],
  ['mov', 96000],
  ['flac', 96000],
  ['ogg', 32000, '-c:a', 'libvorbis'],
  ['ogg', 88200, '-c:a', 'flac'],
  ['opus', 48000],
  ['webm', 32000, '-c:a', 'libvorbis'],
  ['matroska', 11025, '-c:a', 'pcm_s16le'],
] as [string, number, ...string[]][])(
  'a file of kind %s tells its rate of %i Hz',
  (format, rate, ...args) => {
    const noise = ['-f', 'lavfi', '-i', `anoisesrc=sample_rate=${rate}:duration=0.2`];
    expect(sniffSampleRate(runTool('ffmpeg', [...noise, ...args, '-f', format, 'OUT']))).toBe(rate);
  },
);

test('a file that is none of these gets no rate from chance', () => {
  let state = 1;
  const random = Uint8Array.from({ length: 2 ** 21 }, () => {
    state = (state * 48271) % 0x7fffffff;
    return state >> 8;
  });
  for (let at = 0; at < random.length; at += 65536) {
    expect(sniffSampleRate(random.subarray(at, at + 65536))).toBe(0);
  }
});
