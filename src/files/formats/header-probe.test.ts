import { expect, test } from 'vitest';
import { type ProbedAudio, probeAudioFile } from './header-probe';
import { hasTools, runTool } from './test-tools';
import { buildWavHeader } from './wav-writer';

async function probe(bytes: Uint8Array, fileBytes = bytes.length): Promise<ProbedAudio & { reads: number }> {
  let reads = 0;
  const info = await probeAudioFile(fileBytes, async (start, end) => {
    reads++;
    expect(end - start).toBeLessThanOrEqual(65536);
    return bytes.subarray(start, end);
  });
  return { ...info, reads };
}

test('computes the duration of a WAV file from its actual size, also above 4 GiB', async () => {
  const options = { sampleRate: 48000, channels: 2, bitDepth: 24 };
  const hours = 7 * 3600;
  const large = buildWavHeader({ ...options, frames: hours * 48000 });
  const wav = { format: 'WAV', ...options, reads: 1 };
  expect(await probe(large, large.length + hours * 288000)).toEqual({ ...wav, duration: hours });
  expect(await probe(large, large.length + 2 * 288000)).toEqual({ ...wav, duration: 2 });
});

test.runIf(hasTools('ffmpeg')).each<[string, Partial<ProbedAudio>, number, ...string[]]>([
  ['wav', { format: 'WAV', sampleRate: 44100, channels: 2, bitDepth: 0 }, 1, '-c:a', 'mp2'],
  ['aiff', { format: 'AIFF', sampleRate: 44100, channels: 2, bitDepth: 16 }, 1],
  ['flac', { format: 'FLAC', sampleRate: 44100, channels: 2, bitDepth: 24 }, 1],
  ['opus', { format: 'Opus', sampleRate: 48000, channels: 2 }, 2],
  ['ogg', { format: 'Vorbis', sampleRate: 44100, channels: 2 }, 2, '-c:a', 'libvorbis'],
  ['ipod', { format: 'AAC' }, 2],
  ['mov', { format: 'MOV' }, 1, '-movflags', 'faststart'],
  ['webm', { format: 'WebM' }, 1, '-c:a', 'libvorbis'],
  ['mp3', { format: 'MP3', sampleRate: 44100, channels: 2 }, 1],
  ['mp3', { format: 'MP3', sampleRate: 44100, channels: 2 }, 2, '-metadata', `title=${'x'.repeat(70000)}`],
  ['mp3', { format: 'MP3', sampleRate: 44100, channels: 2 }, 1, '-write_xing', '0'],
])('probes %s as %o', async (format, expected, reads, ...args) => {
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=sample_rate=44100:duration=7', '-ac', '2', '-b:a', '128k'];
  const { duration, ...info } = await probe(runTool('ffmpeg', [...noise, ...args, '-f', format, 'OUT']));
  expect(info).toEqual({ ...expected, reads });
  if (format !== 'webm') expect(Math.abs(duration! - 7)).toBeLessThan(0.06);
});
