import { expect, test } from 'vitest';
import { SampleChannel } from '../audio/samples';
import { hasTools, runTool } from '../files/formats/test-tools';
import { interchangeFileNames, interchangeTimebase, writeInterchangeXml } from './interchange';
import type { PoolSource } from './pool';
import { type ClipSeed, createClip, createSessionState } from './records';

const rate = 48_000;

function write(clips: Partial<ClipSeed>[], timeFormat = 'smpte2997') {
  const sources = ['Take #1.wav', 'take #1.WAV'].map((name, index): [string, PoolSource] => {
    const channels = [SampleChannel.silence(10 * rate)];
    return [
      `s${index}`,
      { id: `s${index}`, name, channels, sampleRate: rate, docId: null, path: null, offline: false },
    ];
  });
  const pool = new Map(sources);
  const state = createSessionState({ template: [{ id: 't' }] });
  const common = { trackId: 't', sourceId: 's0', length: rate };
  const session = { ...state, clips: clips.map((clip) => createClip({ ...common, ...clip })) };
  const files = interchangeFileNames(session, pool);
  const xml = writeInterchangeXml(session, pool, {
    name: 'Cut',
    files,
    timebase: interchangeTimebase(timeFormat),
  });
  const values = (name: string) =>
    [...xml.matchAll(new RegExp(`<${name}>(.*?)</${name}>`, 'g'))].map(([, v]) => v);
  return { xml, values, files };
}

test('writes clips with their start in video frames, gain and encoded path', () => {
  const { values } = write([{ start: 4_800_000, gain: -6 }]);
  expect([values('start')[0], values('value')[0]]).toEqual(['2997', '0.50119']);
  expect(values('pathurl')).toEqual(['Take%20%231.wav']);
  expect(write([{ start: 4_800_000 }], 'decimal').values('start')[0]).toBe('3000');
});

test('keeps the pieces of a split take in sync', () => {
  const offsets = [0, 30_700, 61_900, 92_300];
  const { values } = write(offsets.map((offset) => ({ offset, start: offset + 480, length: 30_000 })));
  const [starts, ends, ins, outs] = ['start', 'end', 'in', 'out'].map((name) => values(name).map(Number));
  expect(new Set(starts.map((start, i) => ins[i] - start)).size).toBe(1);
  expect(outs.map((out, i) => out - ins[i])).toEqual(ends.map((end, i) => end - starts[i]));
});

test.each(['smpte25', 'smpte2997', 'smpte2398'])(
  'writes items of valid lengths without overlaps in %s',
  (format) => {
    const loop = { length: 40 * rate, loop: true };
    // Includes crossfades over several passes of a loop, and clips that start and end between video frames.
    const clips = [loop, { start: 15.01 * rate, length: 9.99 * rate }, { ...loop, start: 20 * rate }];
    const click = { start: 70.001 * rate, length: 0.001 * rate };
    const { xml, values } = write([...clips, click, { start: 61.23 * rate, length: 3.21 * rate }], format);
    const [starts, ends, ins, outs] = ['start', 'end', 'in', 'out'].map((name) => values(name).map(Number));
    const duration = Number(values('duration')[1]);
    const perTrack = starts.length / 2;
    expect(xml.match(/<clipindex>(\d+)/g)!.at(-1)).toBe(`<clipindex>${perTrack}`);
    expect(ends[perTrack - 1]).toBeGreaterThan(60 * 23);
    starts.forEach((start, item) => {
      expect(ends[item]).toBeGreaterThan(start);
      expect(outs[item] - ins[item]).toBe(ends[item] - start);
      expect(ins[item]).toBeGreaterThanOrEqual(0);
      expect(outs[item]).toBeLessThanOrEqual(duration);
      if (item % perTrack > 0) expect(start).toBeGreaterThanOrEqual(ends[item - 1]);
    });
  },
);

test('leaves out covered parts, and cuts crossfades in the middle', () => {
  const items = (...clips: Partial<ClipSeed>[]) => {
    const { values } = write(clips, 'smpte25');
    const [starts, ends, ins] = ['start', 'end', 'in'].map(values);
    return starts.slice(starts.length / 2).map((start, i) => `${start}-${ends[i]} from ${ins[i]}`);
  };
  const xf = false;
  const retake = { start: 2 * rate, length: rate, fadeIn: { xf }, fadeOut: { xf } };
  expect(items({ length: 8 * rate }, retake)).toEqual(['0-50 from 0', '50-75 from 0', '75-200 from 75']);
  const over = { start: 4 * rate, length: 4 * rate };
  expect(items({ length: 6 * rate }, over)).toEqual(['0-125 from 0', '125-200 from 25']);
});

test('writes an item for each pass of a loop, and describes each source once', () => {
  const { xml, values } = write([{ length: 25 * rate, offset: 2 * rate, loop: true }], 'smpte25');
  expect(
    values('in')
      .filter((_, item) => item % 3 === 0 || item < 3)
      .slice(0, 3),
  ).toEqual(['50', '0', '0']);
  expect([values('pathurl').length, xml.match(/<file id="file-s0"\/>/g)!.length]).toEqual([1, 5]);
});

test('gives sources unique file names regardless of case, and leaves out muted clips', () => {
  const { files, values } = write([{}, { sourceId: 's1', mute: true, start: 2 * rate }]);
  expect([...files.values()]).toEqual(['Take #1.wav', 'take #1 2.wav']);
  expect([values('start').length, values('duration')[0]]).toEqual([2, '90']);
});

test.runIf(hasTools('xmllint'))('escapes names', () => {
  const { xml } = write([{ name: 'Tom & "Jerry" \u0007<1>' }]);
  expect(() => runTool('xmllint', ['--noout', 'IN'], new TextEncoder().encode(xml))).not.toThrow();
});
