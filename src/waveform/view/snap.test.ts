import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { createMarker } from '../../core/documents/markers';
import { type PrefDefaults, prefDefaults } from '../../core/pref-defaults';
import { type SnapContext, snapFrame } from './snap';

const allOff = {
  ruler: false,
  rulerFine: false,
  markers: false,
  clips: false,
  zero: false,
  loops: false,
  frames: false,
};

/** Ten seconds at 48000 Hz. At 100 frames per pixel, the snapping distance is 800 frames. */
function targets(settings: Partial<PrefDefaults['snap']>, options: Partial<SnapContext> = {}): SnapContext {
  const channel = SampleChannel.fromSamples(
    new Float32Array(480_000).map((_, i) => Math.sin(((i + 0.5) * Math.PI) / 1000)),
  );
  return {
    settings: { ...allOff, ...settings },
    framesPerPixel: 100,
    state: { sampleRate: 48_000, channels: [channel], markers: [], meta: {} },
    markers: [createMarker({ start: 50_100, duration: 10_000 })],
    scale: { rate: 48_000, format: 'decimal', options: {} },
    framesPerVideoFrame: 48_000 / 25,
    ...options,
  };
}

const bars = { rate: 48_000, format: 'bars', options: prefDefaults };

test.each<[string, number, SnapContext, number]>([
  ['a marker within eight pixels', 50_899.4, targets({ markers: true }), 50_100],
  ['no marker eight pixels away', 50_900.4, targets({ markers: true }), 50_900],
  ["a range marker's end", 59_500, targets({ markers: true }), 60_100],
  ['the start of the file', 700, targets({}), 0],
  ['the end of the file', 479_500, targets({}), 480_000],
  ['the coarse grid, with steps of at least twelve pixels', 52_700, targets({ ruler: true }), 52_800],
  [
    'the fine grid, with steps of at least three pixels',
    100_300,
    targets({ rulerFine: true }, { framesPerPixel: 160 }),
    100_320,
  ],
  [
    'the first of two equally near ones',
    50_400,
    targets({ markers: true, ruler: true }, { markers: [createMarker({ start: 50_000 })] }),
    50_000,
  ],
  ['no grid more than a quarter of its step away', 51_300, targets({ ruler: true }), 51_300],
  ['beats', 167_500, targets({ ruler: true }, { framesPerPixel: 1000, scale: bars }), 168_000],
  ['video frames', 19_400, targets({ frames: true }), 19_200],
  ['zero crossings when nothing else is near', 30_400, targets({ zero: true, markers: true }), 30_000],
  ['a marker before a zero crossing', 50_200, targets({ zero: true, markers: true }), 50_100],
])('a position snaps to %s', (_, frame, given, expected) => {
  expect(snapFrame(frame, given)).toBe(expected);
});

test('without a zero crossing nearby, the position is only rounded', () => {
  const state = { sampleRate: 48_000, channels: [SampleChannel.silence(480_000)], markers: [], meta: {} };
  expect(snapFrame(30_400.4, targets({ zero: true }, { state }))).toBe(30_400);
});
