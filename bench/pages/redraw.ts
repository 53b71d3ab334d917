import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { AudioEngine } from '../../src/engine/engine';
import { bestOf } from '../run';

export interface RedrawTimes {
  /** The shortest time of a redraw in milliseconds, by the visible number of seconds. */
  redraws: { seconds: number; ms: number }[];
  /** Milliseconds to read all samples of one channel. */
  everySample: number;
}

/** Measures the redraw of an hour of stereo at several zoom levels in a window of 1440 by 900. */
export async function run(): Promise<RedrawTimes> {
  document.documentElement.dataset.themeResolved = 'dark';
  // Imported dynamically, since only such modules bring their style sheets in this build.
  await import('../../src/styles/base.css');
  const { registerEditor } = await import('../../src/waveform/registration');
  const app = new App(new AudioEngine(), new Prefs(null));
  registerEditor(app);
  const panel = await app.panels.get('editor')!.create(app);
  Object.assign(panel.el.style, { position: 'fixed', width: '1440px', height: '900px' });
  document.body.append(panel.el);
  panel.show?.();

  const channels = [1, 2].map((pitch) => {
    const samples = new Float32Array(600 * 48000);
    const tenMinutes = SampleChannel.fromSamples(samples.map((_, i) => Math.sin(i * 0.03 * pitch)));
    return tenMinutes.concat(...Array<SampleChannel>(5).fill(tenMinutes));
  });
  const hour = app.addDocument(new AudioDocument({ name: 'An hour', sampleRate: 48000, channels }));
  const hasAllPeaks = () => channels.every(({ pieces }) => pieces.every(({ block }) => block.peaks));
  while (!hasAllPeaks()) await new Promise((resolve) => setTimeout(resolve, 50));

  const redraws = [3600, 1000, 300, 100, 30, 10, 3, 1, 0.1, 0.01, 0.001].map((seconds) => {
    let start = 0;
    const ms = bestOf(20, () => {
      start += seconds * 480;
      hour.setView(start, start + seconds * 48000);
      app.currentView!.frame();
    });
    return { seconds, ms };
  });
  const samples = channels[0].toArray();
  const everySample = bestOf(1, () => samples.reduce((peak, sample) => Math.max(peak, sample), 0));
  return { redraws, everySample };
}
