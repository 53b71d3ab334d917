import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { App } from '../../core/app';
import type { Track } from '../../session/records';
import { SurfaceMixer } from './surface-mixer';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

/** Creates a surface mixer for a session of ten visible tracks and a hidden one. Each pan is 95. */
function openMixer() {
  const moves: unknown[][] = [];
  const status: string[] = [];
  const tracks = Array.from({ length: 11 }, (_, i) => ({ id: `t${i}`, hidden: i === 0 }) as Track);
  const session = {
    kind: 'session',
    trackSelection: { id: 'master' },
    state: { tracks, master: { id: 'master' } },
    controls: {
      value: (_: Track, level: string) => (level === 'pan' ? 95 : -6),
      set: (...move: unknown[]) => moves.push(move),
      release: (...control: unknown[]) => moves.push(['release', ...control]),
      toggle: (...move: unknown[]) => moves.push(move),
    },
    selectTrack: (id: string) => moves.push([id]),
  };
  const app = { active: session, engine: {}, setStatus: (text: string) => status.push(text) };
  const onRelease = vi.fn();
  return { mixer: new SurfaceMixer(app as unknown as App, onRelease), tracks, moves, status, onRelease };
}

test('controls the visible tracks, and limits the bank to the last one', () => {
  const { mixer, tracks, moves, status } = openMixer();
  mixer.perform({ kind: 'fader', strip: 0, value: 1 });
  mixer.perform({ kind: 'pan', strip: 1, delta: 10 });
  mixer.perform({ kind: 'bank', delta: 8 });
  mixer.perform({ kind: 'toggle', strip: 1, key: 'mute' });
  mixer.perform({ kind: 'select', strip: 2 });
  mixer.perform({ kind: 'bank', delta: 8 });
  mixer.perform({ kind: 'master', value: 0 });
  mixer.perform({ kind: 'selectedVolume', value: 0.648 });
  expect(moves).toEqual([
    ['t1', 'volume', 15, 'input'],
    ['t2', 'pan', 100, 'input'],
    ['t10', 'mute'],
    ['master', 'volume', -96, 'input'],
    ['master', 'volume', -6, 'input'],
  ]);
  expect(status).toEqual(['Control surface: tracks 9-10', 'Control surface: tracks 10-10']);
  expect(mixer.display().strips).toHaveLength(1);
  tracks.length = 4;
  expect(mixer.display().strips).toHaveLength(3);
});

test('a fader is released by its touch sensor or, without one, after a pause', () => {
  const { mixer, moves, onRelease } = openMixer();
  const volumes = () => mixer.display().strips.map(({ volume }) => volume);
  mixer.perform({ kind: 'touch', strip: 0, on: true });
  mixer.perform({ kind: 'fader', strip: 0, value: 1 });
  mixer.perform({ kind: 'fader', strip: 1, value: 1 });
  expect(volumes().slice(0, 3)).toEqual([-6, undefined, -6]);
  vi.advanceTimersByTime(400);
  mixer.perform({ kind: 'fader', strip: 1, value: 0 });
  vi.advanceTimersByTime(400);
  expect(onRelease).not.toHaveBeenCalled();
  vi.advanceTimersByTime(400);
  expect(onRelease).toHaveBeenCalledOnce();
  expect(volumes()[1]).toBe(-6);
  mixer.perform({ kind: 'touch', strip: 0, on: false });
  expect(moves).toEqual([
    ['t1', 'volume', 15, 'input'],
    ['t2', 'volume', 15, 'input'],
    ['t2', 'volume', -96, 'input'],
    ['release', 't2', 'volume'],
    ['release', 't1', 'volume'],
  ]);
});

test('a fader that is held while the bank changes releases the previous track', () => {
  const { mixer, moves } = openMixer();
  mixer.perform({ kind: 'touch', strip: 0, on: true });
  mixer.perform({ kind: 'fader', strip: 0, value: 1 });
  mixer.perform({ kind: 'bank', delta: 8 });
  mixer.perform({ kind: 'fader', strip: 0, value: 1 });
  mixer.releaseAll();
  expect(moves.map(([first, second]) => (first === 'release' ? `release ${second}` : first))).toEqual([
    't1',
    'release t1',
    't9',
    'release t9',
  ]);
});
