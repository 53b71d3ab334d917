import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { AudioEngine } from '../../src/engine/engine';
import { buildFileGraph } from '../../src/waveform/file-graph';

const hour = 3600 * 48000;

/**
 * Measures the time from Play to the first sound of an hour-long file in milliseconds: a second after it was opened,
 * and later.
 */
export async function run(): Promise<{ first: number; later: number }> {
  const app = new App(new AudioEngine(), new Prefs(null));
  app.registerDocumentKind('audio', { graph: buildFileGraph });
  const channels = [0, 1].map(() => SampleChannel.fromSamples(new Float32Array(hour).fill(0.5)));
  app.addDocument(new AudioDocument({ name: 'hour.wav', sampleRate: 48000, channels }));
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const first = await timeToSound(app, hour / 2);
  const later = Math.min(await timeToSound(app, hour / 4), await timeToSound(app, hour / 3));
  return { first, later };
}

async function timeToSound(app: App, from: number): Promise<number> {
  const start = performance.now();
  void app.play({ from });
  while (app.engine.position <= from) await new Promise((resolve) => setTimeout(resolve));
  const time = performance.now() - start;
  app.stop();
  return time;
}
