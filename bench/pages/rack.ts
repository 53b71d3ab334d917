import { AudioDocument } from '../../src/audio/audio-document';
import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { registerCore } from '../../src/core/registration';
import { mountShell } from '../../src/core/shell/mount';
import { getRack, setRack } from '../../src/effect-ui/rack/rack-store';
import { registerEffects } from '../../src/effect-ui/registration';
import { createRackSlot, toggleRackSlot } from '../../src/effects/rack/rack';
import { renderRack } from '../../src/effects/rack/render-rack';
import { AudioEngine } from '../../src/engine/engine';
import { registerTimeline } from '../../src/timeline/registration';
import { registerEditor } from '../../src/waveform/registration';
import { measureDropouts } from './dropouts';

const sampleRate = 48000;
const maxTicks = 10 * 60;
// biome-ignore format: a list stays on as few lines as it fills
const effects = [
  'parametricEq', 'dehummer', 'deesser', 'singleBandCompressor', 'tubeCompressor', 'multibandCompressor',
  'graphicEq10', 'distortion', 'chorus', 'flanger', 'phaser', 'delay', 'echo', 'studioReverb', 'stereoExpander',
  'hardLimiter',
];

export interface RackSpeed {
  /**
   * Dropouts during 10 s of playback, in milliseconds: without effects, with effects while the page draws, and while
   * slots change.
   */
  plain: number;
  drawing: number;
  changing: number;
  /** Milliseconds of script for a change of one slot. */
  change: number;
  /** The speed of rendering a file through the rack, as a multiple of real time. */
  rendering: number;
}

/** Measures playback through sixteen effects. */
export async function run(): Promise<RackSpeed> {
  const app = new App(new AudioEngine(), new Prefs(null));
  for (const register of [registerCore, registerTimeline, registerEditor, registerEffects]) register(app);
  const root = document.createElement('div');
  root.style.height = '100vh';
  document.body.append(root);
  mountShell(app, root);
  const tone = (_: unknown, i: number) => 0.3 * Math.sin(i / 15) * Math.sin(i / 7000);
  const channels = [0, 1].map(() =>
    SampleChannel.fromSamples(Float32Array.from({ length: 60 * sampleRate }, tone)),
  );
  const file = app.addDocument(new AudioDocument({ name: 'tone.wav', sampleRate, channels }));
  await waitForAudioThread();

  const play = async (onTick: (tick: number) => void) => {
    await app.play({ from: 0 });
    const dropoutMs = await measureDropouts(app.engine, (tick) => {
      onTick(tick);
      return tick < maxTicks;
    });
    app.stop();
    return dropoutMs;
  };
  const zoom = (tick: number) => file.setView(0, (2 + (tick % 50)) * sampleRate);
  const plain = await play(zoom);
  const slots = effects.map((effect) => createRackSlot(effect));
  setRack(app, file, { ...getRack(file), slots });
  await waitForAudioThread();
  const drawing = await play(zoom);
  const changes: number[] = [];
  const changing = await play((tick) => {
    const start = performance.now();
    const rack = getRack(file);
    const output = tick % 2;
    if (tick % 20 === 0) {
      setRack(app, file, { ...rack, slots: toggleRackSlot(rack.slots, (tick / 20) % 16) });
    } else setRack(app, file, { ...rack, output });
    changes.push(performance.now() - start);
  });

  const start = performance.now();
  await renderRack({ rack: { ...getRack(file), slots }, state: file.state, start: 0, end: file.length });
  return {
    plain,
    drawing,
    changing,
    change: changes.sort((a, b) => a - b)[changes.length >> 1],
    rendering: (60 * 1000) / (performance.now() - start),
  };
}

/** Waits until the audio thread has prepared the new graph. */
function waitForAudioThread(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 1000));
}
