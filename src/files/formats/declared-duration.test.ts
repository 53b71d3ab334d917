import { EncodedPacketSink } from 'mediabunny';
import { expect, test } from 'vitest';
import { openTrack } from '../decode/track-packets';
import { ByteWriter, viewOf } from './bytes';
import { containsNoAudio, readDeclaredDuration } from './declared-duration';
import { buildBox, buildFullBox } from './mp4-boxes';
import { editedDuration } from './mp4-movie';
import { Mp4AudioMuxer } from './mp4-muxer';
import { hasTools, runTool } from './test-tools';
import { latin1Bytes, latin1Text } from './text';

const watcher = { onRead: () => {}, onDamage: () => {}, onTruncated: () => {} };
const silence = new Uint8Array([0x01, 0x18, 0x20, 0x07]);
const emptyBox = new Uint8Array([0, 0, 0, 8, ...new TextEncoder().encode('mdat')]);

test.each([
  { what: 'a file that was saved without audio', packets: 0, more: [], expected: true },
  { what: 'a recording with an empty box after the audio', packets: 9, more: [emptyBox], expected: false },
])('$what: contains no audio is $expected', async ({ packets, more, expected }) => {
  const frames = packets * 1024;
  const file = new Mp4AudioMuxer({ sampleRate: 48000, channels: 1, frames });
  for (let packet = 0; packet < packets; packet++) file.add(silence);
  const bytes = new Blob([...(await file.finish()), ...more]);
  const track = await openTrack(bytes, watcher);
  expect(await containsNoAudio(bytes, track!)).toBe(expected);
});

test.runIf(hasTools('ffmpeg'))('reads the padding of the last packet', async () => {
  const sound = ['-f', 'lavfi', '-i', 'sine=duration=0.05:sample_rate=48000', '-c:a', 'libopus'];
  const bytes = new Blob([runTool('ffmpeg', [...sound, '-f', 'webm', '-live', '1', 'OUT'])]);
  const track = await openTrack(bytes, watcher);
  const packets = new EncodedPacketSink(track!);
  const last = (await packets.getPacket(Number.POSITIVE_INFINITY))!;
  // Three packets of 20 ms. They start with 6.5 ms of encoder delay.
  expect(await readDeclaredDuration(bytes, track!, last)).toEqual({ padding: 0.0035 });
});

test.runIf(hasTools('ffmpeg'))('an MP4 recording ends where it was trimmed', async () => {
  const tone = ['-f', 'lavfi', '-i', 'sine=duration=3', '-c:a', 'libmp3lame'];
  const bytes = runTool('ffmpeg', [...tone, '-f', 'mp4', 'OUT']);
  const durationAt = latin1Text(bytes).indexOf('elst') + 12;
  viewOf(bytes).setUint32(durationAt, 1000);
  const file = new Blob([bytes]);
  const track = await openTrack(file, watcher);
  const last = await new EncodedPacketSink(track!).getPacket(Number.POSITIVE_INFINITY);
  expect(await readDeclaredDuration(file, track!, last!)).toEqual({ end: 1 });
});

test.runIf(hasTools('ffmpeg')).each(['flac', 'pcm_s16le'])(
  'a short last packet of a lossless codec is not padding: %s',
  async (codec) => {
    const tone = ['-f', 'lavfi', '-i', 'sine=duration=0.5', '-c:a', codec, '-strict', '-2'];
    const format = codec === 'flac' ? 'mp4' : 'mov';
    const file = new Blob([runTool('ffmpeg', [...tone, '-f', format, 'OUT'])]);
    const track = await openTrack(file, watcher);
    const last = await new EncodedPacketSink(track!).getPacket(Number.POSITIVE_INFINITY);
    expect((await readDeclaredDuration(file, track!, last!)).padding ?? 0).toBe(0);
  },
);

test('an MP4 file with several edits is not cut after the first one', () => {
  const numbers = (...values: number[]) => {
    const bytes = new ByteWriter('big-endian');
    for (const value of values) bytes.u32(value);
    return bytes.finish();
  };
  const readDuration = (...edits: number[][]) => {
    const list = buildFullBox('elst', 0, numbers(edits.length, ...edits.flat()));
    const handler = buildFullBox('hdlr', 0, numbers(0), latin1Bytes('soun'));
    const track = buildBox('trak', buildBox('edts', list), buildBox('mdia', handler));
    return editedDuration(buildBox('moov', buildFullBox('mvhd', 0, numbers(0, 0, 1)), track));
  };
  expect(readDuration([5, 0, 2 ** 16])).toBe(5);
  expect(readDuration([5, 0, 2 ** 16], [7, 20, 2 ** 16])).toBe(null);
});
