import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import { createChannel, createEditorApp, openAudio } from '../waveform/commands/test-app';
import type { App } from './app';
import { nextShuttleRate } from './shuttle';

const tick = 7200;
let app: App;
let document: AudioDocument;

beforeEach(() => {
  app = createEditorApp();
  document = openAudio(app, [createChannel(480000, () => 0)]);
});
afterEach(() => app.engine.stop());

/** The distances between the next seeks. */
async function nextSteps(count: number): Promise<number[]> {
  const seek = vi.spyOn(app.engine, 'seek');
  await expect.poll(() => seek.mock.calls.length).toBeGreaterThan(count);
  const frames = seek.mock.calls.map(([frame]) => frame);
  seek.mockRestore();
  return frames.slice(1, count + 1).map((frame, i) => frame - frames[i]);
}

test('each press doubles the speed, and the other key reverses at the initial speed', () => {
  const pressed = (speed: number, ...directions: (1 | -1)[]) => {
    let rate = 0;
    return directions.map((direction) => (rate = nextShuttleRate(rate, direction, speed)));
  };
  expect(pressed(1, 1, 1, 1, 1, 1, 1, -1, -1)).toEqual([1, 2, 4, 8, 16, 16, -1, -2]);
  expect(pressed(3, 1, 1, 1, 1)).toEqual([3, 6, 12, 16]);
  expect(pressed(9, -1)).toEqual([-4]);
});

test('the speed is exact, whatever the output latency', async () => {
  // So long that its end is far away even when the output takes seconds to open.
  openAudio(app, [SampleChannel.silence(600 * 48_000)]);
  const presses = [1, 2].map(() => app.commands.run('transport.shuttleForward'));
  await Promise.all(presses);
  expect(app.statusMessage).toBe('Shuttle forward 2x');
  expect(await nextSteps(2)).toEqual([2 * tick, 2 * tick]);
  await app.commands.run('transport.shuttleReverse');
  expect(await nextSteps(2)).toEqual([-tick, -tick]);
  await app.commands.run('transport.shuttleStop');
  expect([app.engine.playing, app.statusMessage]).toEqual([false, '']);
});

test('plays backwards from the end, and stops at 0', async () => {
  document.setCursor(document.length);
  app.prefs.set('shuttleSpeed', 4);
  const play = vi.spyOn(app.engine, 'play');
  await app.commands.run('transport.shuttleReverse');
  await app.commands.run('transport.shuttleReverse');
  await app.commands.run('transport.shuttleReverse');
  expect(play.mock.calls[0][0]?.from).toBe(document.length - tick);
  await expect.poll(() => app.engine.playing).toBe(false);
  expect(document.cursor).toBe(0);
  await app.commands.run('transport.shuttleReverse');
  expect(app.engine.playing).toBe(false);
});

test('Space ends the shuttle, and the next press starts it anew', async () => {
  app.prefs.set('shuttleSpeed', 2);
  await app.commands.run('transport.shuttleForward');
  await app.commands.run('transport.shuttleForward');
  await app.commands.run('transport.toggle');
  await app.commands.run('transport.shuttleForward');
  expect(app.statusMessage).toBe('Shuttle forward 2x');
});
