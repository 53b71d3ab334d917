import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { openEffectDialog } from '../../src/effect-ui/dialog/effect-dialog';
import { effectRegistry, getEffect } from '../../src/effects/registry';
import { AudioEngine } from '../../src/engine/engine';
import { registerEditor } from '../../src/waveform/registration';

/** The level of the tone, and the gain of a reduction by 6 dB. */
const level = 0.5;
const reduction = 10 ** (-6 / 20);

export interface DialogSpeed {
  /** Milliseconds until a dialog is drawn. */
  median: number;
  slowest: number;
  slowestName: string;
  /** Milliseconds from a change of a control until it reaches the audio output. */
  latency: number;
}

/** Measures how long the dialogs of effects take to open, and the latency of a control during a preview. */
export async function run(): Promise<DialogSpeed> {
  const app = new App(new AudioEngine(), new Prefs(null));
  registerEditor(app);
  const channels = [0, 1].map(() => SampleChannel.fromSamples(new Float32Array(48000 * 60).fill(level)));
  app.addDocument(new AudioDocument({ name: 'tone.wav', sampleRate: 48000, channels }));
  await new Promise((resolve) => setTimeout(resolve, 1000));

  const opened: { name: string; time: number }[] = [];
  for (const definition of effectRegistry.values()) {
    const start = performance.now();
    void openEffectDialog(app, definition);
    await nextFrame();
    opened.push({ name: definition.name, time: performance.now() - start });
    click('.dialog-footer .button');
    await nextFrame();
  }
  opened.sort((a, b) => a.time - b.time);
  const { name: slowestName, time: slowest } = opened.at(-1)!;
  return {
    median: opened[opened.length >> 1].time,
    slowest,
    slowestName,
    latency: await measureLatency(app),
  };
}

/** The median over several changes of a gain. */
async function measureLatency(app: App): Promise<number> {
  void openEffectDialog(app, getEffect('amplify')!);
  const slider = document.querySelector<HTMLInputElement>('.param-form input[type=range]')!;
  app.engine.tap(true);
  click('.preview');
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const times: number[] = [];
  for (let turn = 0; turn < 15; turn++) {
    const start = performance.now();
    slider.value = turn % 2 ? '0' : '-6';
    slider.dispatchEvent(new Event('input'));
    times.push((await waitForLevelChange(app, turn % 2 ? level * reduction : level)) - start);
    await new Promise((resolve) => setTimeout(resolve, 200 + 7 * turn));
  }
  app.stop();
  return times.sort((a, b) => a - b)[7];
}

/**
 * Resolves to the time when the output changes from a level. The tap delivers samples in batches, which may include
 * earlier changes.
 */
function waitForLevelChange({ engine }: App, before: number): Promise<number> {
  return new Promise((resolve) => {
    const off = engine.on('tap', ({ L, rate }) => {
      const last = L.findLastIndex((sample) => Math.abs(sample - before) < 0.01);
      if (last === L.length - 1) return;
      off();
      resolve(performance.now() - (1000 * (L.length - 1 - last)) / rate);
    });
  });
}

function click(selector: string): void {
  document.querySelector<HTMLButtonElement>(selector)!.click();
}

function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}
