import { expect, test, vi } from 'vitest';
import { AudioEngine } from './engine';
import { makeChannel, makeClip, makeTrack } from './mix/test-graph';
import type { MixerCommand } from './threads/mixer-messages';

test('reports that effects could not be loaded, plays without them, and retries with the next playback', async () => {
  const load = globalThis.fetch;
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation((...call) => {
    return String(call[0]).includes('.wasm') ? Promise.reject(new TypeError('offline')) : load(...call);
  });
  const posted = vi.spyOn(MessagePort.prototype, 'postMessage');
  const modules = () => {
    const sent = posted.mock.calls.map(([command]) => command as MixerCommand);
    return sent.flatMap((command) => (command.type === 'init' ? [command.module !== null] : []));
  };
  const engine = new AudioEngine();
  const notices: string[] = [];
  engine.on('notice', (message) => notices.push(message));
  const fx = [{ key: 'louder', kind: 1, enabled: true, params: [6, 6, 1] }];
  const graph = { rate: 48000, tracks: [makeTrack({ fx, clips: [makeClip({ length: 48000 })] })] };
  engine.setGraph(graph, new Map([['a', [makeChannel(48000, () => 0)]]]));

  await engine.play();
  expect(engine.playing).toBe(true);
  expect(notices).toEqual([expect.stringContaining('Effects could not be loaded')]);
  expect(modules()).toEqual([false]);
  engine.stop();
  fetched.mockRestore();
  await engine.play();
  expect(modules()).toEqual([false, true]);
  expect(notices).toHaveLength(1);
  engine.stop();
  posted.mockRestore();
});
