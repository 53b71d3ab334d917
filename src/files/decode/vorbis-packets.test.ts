import { expect, test } from 'vitest';
import { hasTools, runTool } from '../formats/test-tools';
import { decoderPreRoll, type Packet } from './packet-run';
import { openTrack, readPackets } from './track-packets';
import { openVorbisDecoder } from './vorbis-packets';

const watcher = { onRead: () => {}, onDamage: () => {}, onTruncated: () => {} };

/** Encodes three seconds with a different level on each channel. */
async function openVorbis(levels: readonly number[]) {
  const tone = (level: number, i: number) => `${level}*sin(${300 + 50 * i}*t)*sin(${9 + i}*t)`;
  const source = `aevalsrc=${levels.map(tone).join('|')}:s=48000:d=3:c=${levels.length === 6 ? '5.1' : 'stereo'}`;
  const encode = ['-c:a', 'libvorbis', '-q:a', '3', '-f', 'ogg', 'OUT'];
  const file = new Blob([runTool('ffmpeg', ['-f', 'lavfi', '-i', source, ...encode])]);
  const track = (await openTrack(file, watcher))!;
  const packets: Packet[] = [];
  for await (const batch of readPackets(file, track, watcher)) packets.push(...batch.packets);
  return { packets, config: (await track.getDecoderConfig())! };
}

test.runIf(hasTools('ffmpeg')).each([{ levels: [0.2, 0.5] }, { levels: [0.1, 0.2, 0.3, 0.8, 0.45, 0.6] }])(
  'decodes Vorbis channels with the levels $levels in order, in runs as in one pass, and reports damage',
  async ({ levels }) => {
    const { packets, config } = await openVorbis(levels);
    const decode = async (run: Packet[], preRoll: readonly Packet[] = []) => {
      const { blocks, damaged } = await openVorbisDecoder(config).decode(preRoll, run);
      const segments = blocks.finish().filter(({ blocks }) => blocks.length > 0);
      const channels = levels.map((_, i) => segments.flatMap(({ blocks }) => [...blocks[i].samples]));
      return { damaged, channels, frames: blocks.frames };
    };
    const whole = await decode(packets);
    expect(whole.damaged).toBe(false);
    for (const [i, samples] of whole.channels.entries()) {
      const peak = samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
      const distances = levels.map((level) => Math.abs(Math.log(peak / level)));
      expect(distances.indexOf(Math.min(...distances))).toBe(i);
    }

    const cut = packets.length >> 1;
    const rest = await decode(packets.slice(cut), decoderPreRoll(packets.slice(0, cut)));
    expect(rest.channels).toEqual(whole.channels.map((samples) => samples.slice(-rest.frames)));

    // Audio packets never start with this bit, and are never this long.
    for (const data of [new Uint8Array([1]), new Uint8Array(200_000)]) {
      const hurt = await decode(packets.with(cut, { ...packets[cut], data }));
      expect([hurt.damaged, hurt.frames]).toEqual([true, whole.frames]);
    }
  },
);
