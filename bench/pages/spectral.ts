import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { nextTask } from '../../src/core/yielder';
import { getAnalysisPool } from '../../src/engine/analysis/pool';
import { loadDsp } from '../../src/engine/dsp';
import { AudioEngine } from '../../src/engine/engine';
import { bestOf } from '../run';

export interface SpectralTimes {
  /** Milliseconds until all tiles are computed, by the visible number of seconds. */
  windows: { seconds: number; ms: number }[];
  /** Milliseconds for an edit of one frequency band, and the longest time that it blocked the page. */
  edit: number;
  maxBlockedMs: number;
  reference: number;
}

const rate = 48000;
const minute = 60 * rate;

/** Measures the spectral display in a window of 1440 by 900 with default settings. */
export async function run(): Promise<SpectralTimes> {
  document.documentElement.dataset.themeResolved = 'dark';
  // Imported dynamically, since only such modules bring their style sheets in this build.
  await import('../../src/styles/base.css');
  const { registerEditor } = await import('../../src/waveform/registration');
  const { registerSpectral } = await import('../../src/waveform/spectral/registration');
  const app = new App(new AudioEngine(), new Prefs(null));
  registerEditor(app);
  registerSpectral(app);
  app.prefs.set('spectralDisplay', true);
  const panel = await app.panels.get('editor')!.create(app);
  Object.assign(panel.el.style, { position: 'fixed', width: '1440px', height: '900px' });
  document.body.append(panel.el);
  panel.show?.();

  const channels = [1, 2].map((pitch) => {
    const samples = new Float32Array(600 * rate);
    const tenMinutes = SampleChannel.fromSamples(samples.map((_, i) => Math.sin(i * 0.03 * pitch)));
    return tenMinutes.concat(...Array<SampleChannel>(5).fill(tenMinutes));
  });
  const hour = app.addDocument(new AudioDocument({ name: 'An hour', sampleRate: rate, channels }));
  const pool = getAnalysisPool();
  const waitUntilIdle = async (idleMs: number) => {
    for (let since = performance.now(); performance.now() - since < idleMs; await nextTask()) {
      if (pool.pending > 0) since = performance.now();
    }
  };

  const windows = [];
  for (const seconds of [3600, 600, 60, 10, 1]) {
    const times = [];
    for (let round = 1; round <= 5; round++) {
      await waitUntilIdle(500);
      const start = performance.now();
      hour.setView(round * 97 * rate, (round * 97 + seconds) * rate);
      while (pool.pending === 0 && performance.now() - start < 200) await nextTask();
      while (pool.pending > 0) await nextTask();
      times.push(performance.now() - start);
    }
    windows.push({ seconds, ms: Math.min(...times) });
  }

  const shapes = [{ type: 'rect' as const, t0: 0, t1: minute, f0: 1000, f1: 2000 }];
  let edit = Number.POSITIVE_INFINITY;
  let maxBlockedMs = 0;
  for (let round = 0; round < 3; round++) {
    app.spectral!.set(hour, { channels: [true, true], shapes });
    const start = performance.now();
    let done = false;
    const editing = app.spectral!.apply(hour, 'Delete', 0).then(() => {
      done = true;
    });
    let blockedMs = 0;
    for (let last = start; !done; last = performance.now()) {
      await nextTask();
      blockedMs = Math.max(blockedMs, performance.now() - last);
    }
    await editing;
    const spent = performance.now() - start;
    if (spent < edit) [edit, maxBlockedMs] = [spent, blockedMs];
    hour.history.undo();
  }

  const analyzer = (await loadDsp()).analyzer(2048);
  const samples = channels[0].toArray(0, minute);
  const reference = bestOf(2, () => analyzer.columns(samples, 512, Math.floor(minute / 512) - 4));
  return { windows, edit, maxBlockedMs, reference };
}
