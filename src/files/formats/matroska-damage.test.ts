import { expect, test } from 'vitest';
import { openTrack, readPackets } from '../decode/track-packets';
import { hasTools, runTool } from './test-tools';

test.runIf(hasTools('ffmpeg'))('reports damage in a WebM file, and continues after it', async () => {
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=duration=30:r=48000'];
  const whole = runTool('ffmpeg', [...noise, '-c:a', 'libopus', '-b:a', '128k', '-f', 'webm', 'OUT']);
  const read = async (bytes: Uint8Array<ArrayBuffer>) => {
    const flaws: string[] = [];
    const note = (flaw: string) => () => void flaws.push(flaw);
    const watcher = { onRead: () => {}, onDamage: note('damage'), onTruncated: note('break') };
    const file = new Blob([bytes]);
    const times: number[] = [];
    for await (const { packets } of readPackets(file, (await openTrack(file, watcher))!, watcher))
      for (const { timestamp } of packets) times.push(timestamp);
    const gaps = times.filter((time, i) => i > 0 && time - times[i - 1] > 0.1);
    return { flaws, gaps: gaps.length, last: Math.round(times.at(-1) ?? 0) };
  };
  const middle = whole.length / 2;
  expect(await read(whole)).toEqual({ flaws: [], gaps: 0, last: 30 });
  const damaged = whole.slice().fill(0, middle, middle + 5000);
  expect(await read(damaged)).toEqual({ flaws: ['damage'], gaps: 1, last: 30 });
  expect(await read(whole.slice(0, middle))).toMatchObject({
    flaws: expect.arrayContaining(['break']),
    gaps: 0,
  });
});
