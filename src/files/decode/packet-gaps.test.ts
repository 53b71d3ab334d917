import { expect, test } from 'vitest';
import { hasTools, runTool } from '../formats/test-tools';
import { durationOf } from './packet-run';
import { readRuns } from './packet-runs';
import { openTrack, readPackets } from './track-packets';

const watcher = { onRead: () => {}, onDamage: () => {}, onTruncated: () => {} };

const tone = 'sine=duration=8:sample_rate=48000';
const clicks = 'aevalsrc=random(0)*exp(-30*mod(t\\,0.2)):duration=4:sample_rate=48000';

test.runIf(hasTools('ffmpeg')).for([
  ['keeps a pause', tone, 'libmp3lame', 'TS+gte(N,40)*3*48000', [3]],
  ['keeps a pause before short blocks', clicks, 'libvorbis', 'TS+gte(N,200)*0.3*48000', [0.3]],
  ['adds no pause for late packets', tone, 'libmp3lame', 'if(between(N,40,139),139*1152+N,TS)', []],
  [
    'adds no time for late packets after a pause',
    tone,
    'libmp3lame',
    'if(between(N,40,59),59*1152+N,TS)+gte(N,40)*3*48000',
    [3],
  ],
  ['adds no pause before the last of packets in groups', tone, 'aac', '(N-mod(N,17))*1024+mod(N,17)', []],
  ['adds no pause before a short last packet', 'sine=duration=0.6:sample_rate=8000', 'flac', 'TS', []],
] as const)('%s', async ([, sound, codec, timestamp, expected]) => {
  const blockSize = codec === 'flac' ? ['-frame_size', '4096'] : [];
  const input = ['-f', 'lavfi', '-i', sound, '-c:a', codec, ...blockSize];
  const output = ['-bsf:a', `setts=ts='${timestamp}'`, '-strict', '-2', '-f', 'mp4', 'OUT'];
  const file = new Blob([runTool('ffmpeg', [...input, ...output])]);
  const batches = readPackets(file, (await openTrack(file, watcher))!, watcher);
  const gaps: number[] = [];
  for await (const { gap, preRoll, packets } of readRuns(batches, 20, 1)) {
    if (gap === 0) continue;
    gaps.push(Math.round(gap * 10) / 10);
    // The decoder continues as if there was no gap.
    expect(preRoll[0].timestamp + durationOf(preRoll)).toBeCloseTo(packets[0].timestamp, 5);
  }
  expect(gaps).toEqual(expected);
});
