import { expect, test } from 'vitest';
import { buildInfoFrame } from '../formats/mp3-info-frame';
import { parseMpegFrameHeader } from '../formats/mpeg-frame';
import { hasTools, runTool } from '../formats/test-tools';
import { openMp3Decoder } from './mp3-packets';
import { mp3DecoderPeriod, type Packet } from './packet-run';
import { readRuns } from './packet-runs';

function makePackets(sampleRate: number, channels: number, settings: string): Packet[] {
  const tone = (pitch: number) => `0.4*sin(${pitch}*t)*sin(5*t)+0.2*random(${pitch})*gt(sin(9*t)\\,0.9)`;
  const source = `aevalsrc=${[3000, 4000].slice(0, channels).map(tone).join('|')}:s=${sampleRate}:d=3`;
  const output = `-write_xing 0 -id3v2_version 0 -f mp3 ${settings} OUT`.split(' ');
  const file = runTool('ffmpeg', ['-f', 'lavfi', '-i', source, ...output]);
  const packets: Packet[] = [];
  for (let at = 0; at < file.length; ) {
    const { length, samples } = parseMpegFrameHeader(file, at)!;
    const duration = samples / sampleRate;
    packets.push({ data: file.slice(at, at + length), timestamp: packets.length * duration, duration });
    at += length;
  }
  return packets;
}

test.runIf(hasTools('ffmpeg')).each([
  { sampleRate: 44100, channels: 2, settings: '-b:a 128k' },
  { sampleRate: 48000, channels: 1, settings: '-q:a 2' },
  { sampleRate: 22050, channels: 2, settings: '-b:a 64k -joint_stereo 0' },
  { sampleRate: 8000, channels: 1, settings: '-b:a 16k' },
])(
  'decodes MP3 runs as in one pass, and silences and reports a damaged packet, at $sampleRate Hz with $settings',
  async ({ sampleRate, channels, settings }) => {
    const packets = makePackets(sampleRate, channels, settings);
    const config = { codec: 'mp3', numberOfChannels: channels, sampleRate };
    const decode = async (run: Packet[], preRoll: Packet[] = []) => {
      const { blocks, damaged } = await openMp3Decoder(config).decode(preRoll, run);
      const samples = blocks.finish().flatMap(({ blocks }) => [...blocks[0].samples]);
      return { damaged, samples };
    };
    const whole = await decode(packets);
    expect(whole.damaged).toBe(false);
    for (const cut of [24, 32, 40]) {
      const { samples } = await decode(packets.slice(cut), packets.slice(cut - 16, cut));
      const start = whole.samples.length - samples.length;
      expect(samples.findIndex((sample, i) => sample !== whole.samples[start + i])).toBe(-1);
    }

    const at = packets.length >> 1;
    const data = packets[at].data.slice().fill(0xff, 4);
    const hurt = await decode(packets.with(at, { ...packets[at], data }));
    expect([hurt.damaged, hurt.samples.length]).toEqual([true, whole.samples.length]);
    const differs = (sample: number, i: number) => sample !== whole.samples[i];
    const frame = whole.samples.length / packets.length;
    expect(hurt.samples.findIndex(differs)).toBeGreaterThanOrEqual(at * frame);
    expect(hurt.samples.findLastIndex(differs)).toBeLessThan((at + 12) * frame);
    expect(Math.max(...hurt.samples.slice(at * frame, (at + 12) * frame).map(Math.abs))).toBeLessThan(1);
  },
);

test('an Info frame within a film is not damage', async () => {
  const silence = new Uint8Array(96);
  silence.set([0xff, 0xfb, 0x14, 0xc0]);
  const packets = [buildInfoFrame(silence, 960, 11520)!, silence, silence].map((data, i) => {
    return { data, timestamp: i * 0.024, duration: 0.024 };
  });
  const decoder = openMp3Decoder({ codec: 'mp3', numberOfChannels: 1, sampleRate: 48000 });
  const { blocks, damaged } = await decoder.decode([], packets);
  expect([blocks.frames, damaged]).toEqual([3 * 1152, false]);
});

test('the pre-roll of MP3 fills the bit reservoir even if it is silent', async () => {
  // Stereo at 24 kHz with checksums: each packet has 1 byte of main data, and the next one may refer to the last 255.
  const packets = Array.from({ length: 800 }, (_, i) => {
    return { data: new Uint8Array(24), timestamp: i * 0.024, duration: 0.024 };
  });
  async function* readBatches() {
    yield { packets, followsDamage: false };
  }
  const preRolls: number[] = [];
  for await (const { preRoll } of readRuns(readBatches(), 3, mp3DecoderPeriod)) preRolls.push(preRoll.length);
  expect(preRolls).toEqual([0, 128, 256, 256, 256, 256, 256]);
});
