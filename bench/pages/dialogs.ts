import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { openEffectDialog } from '../../src/effect-ui/dialog/effect-dialog';
import { effectRegistry, getEffect } from '../../src/effects/registry';
import { AudioEngine } from '../../src/engine/engine';
import { registerEditor } from '../../src/waveform/registration';

/** Of the tone that is heard, and what 6 dB less leave of it. */
const level = 0.5;
const halved = 10 ** (-6 / 20);

export interface DialogSpeed {
  /** Milliseconds until a dialog can be seen. */
  usual: number;
  slowest: number;
  slowestName: string;
  /** Milliseconds from the turn of a control until it is in the sound that goes to the device. */
  heard: number;
}

/** How long the dialogs of effects take to open, and to do what their controls say. */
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
    press('.dialog-footer .button');
    await nextFrame();
  }
  opened.sort((a, b) => a.time - b.time);
  const { name: slowestName, time: slowest } = opened.at(-1)!;
  return { usual: opened[opened.length >> 1].time, slowest, slowestName, heard: await timeToChange(app) };
}

/** The usual one of several turns of a level. */
async function timeToChange(app: App): Promise<number> {
  void openEffectDialog(app, getEffect('amplify')!);
  const slider = document.querySelector<HTMLInputElement>('.param-form input[type=range]')!;
  app.engine.tap(true);
  press('.preview');
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const times: number[] = [];
  for (let turn = 0; turn < 15; turn++) {
    const start = performance.now();
    slider.value = turn % 2 ? '0' : '-6';
    slider.dispatchEvent(new Event('input'));
    times.push((await changeInOutput(app, turn % 2 ? level * halved : level)) - start);
    await new Promise((resolve) => setTimeout(resolve, 200 + 7 * turn));
  }
  app.stop();
  return times.sort((a, b) => a - b)[7];
}

/** When the output left a level: the tap brings its last samples now and then, among them those of earlier turns. */
function changeInOutput({ engine }: App, before: number): Promise<number> {
  return new Promise((resolve) => {
    const off = engine.on('tap', ({ L, rate }) => {
      const last = L.findLastIndex((sample) => Math.abs(sample - before) < 0.01);
      if (last === L.length - 1) return;
      off();
      resolve(performance.now() - (1000 * (L.length - 1 - last)) / rate);
    });
  });
}

function press(selector: string): void {
  document.querySelector<HTMLButtonElement>(selector)!.click();
}

function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}
